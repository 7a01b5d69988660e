// Reports inconsistent sessions to internal telemetry.
import { isSyntheticsTest, readCookies, readGlobal } from '../core/page.ts'
import type { Runtime } from '../core/runtime.ts'
import { currentSite } from './cookies.ts'
import { type RecordStorage, storageKey } from './record-storage.ts'
import { fromText, type SessionRecord } from './session-record.ts'

const investigationMs = 14 * 60_000

export function reportUnexpectedState(runtime: Runtime, storage: RecordStorage): void {
  const session = storage.read()
  runtime.addTelemetryDebug('Unexpected session state', {
    sessionStoreStrategyType: storage.type,
    session,
    isSyntheticsTest: isSyntheticsTest(),
    createdTimestamp: session.created,
    expireTimestamp: session.expire,
    ...(storage.type === 'cookie' && {
      cookie: listCookies(),
      currentDomain: `${location.protocol}//${location.hostname}`,
    }),
  })
}

/** Reports a session that is replaced before it could have expired. */
export function investigateShortSession(runtime: Runtime, session: SessionRecord): void {
  const cookieStore = readGlobal('cookieStore') as EventTarget | undefined
  if (!cookieStore || !session.created) return
  const begin = Date.now()
  const stop = runtime.monitor.listen<CookieChangeEvent>(cookieStore, 'change', ({ changed }) => {
    const cookie = changed.findLast(({ name }) => name === storageKey)
    if (!cookie) return
    const age = Date.now() - Number(session.created)
    if (age > investigationMs) return stop()
    const record = fromText(cookie.value)
    if (!record.id || record.id === session.id) return
    stop()
    const facts = { time: Date.now() - begin, session_age: age, old: session, new: record, cookie: listCookies() }
    runtime.addTelemetryDebug('Session cookie changed', facts)
  })
}

function listCookies() {
  const cookies = readCookies(storageKey)
  return { count: cookies.length, domain: String(currentSite()), ...Object.fromEntries(cookies.entries()) }
}
