import { ensureValue } from '@orvelle/lib-base/ensure-value.ts'
import type { Scope } from '@orvelle/lib-base/scope.ts'
import type { SharedWindowEntry } from '@orvelle/lib-ipc/contracts/types/sharing.ts'
import { SurfaceType, type WindowData } from '@orvelle/lib-ipc/contracts/types/surfaces.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import { debounce, isEqual } from 'es-toolkit'
import { MetricsEventTypes, type MetricsService } from './metrics-service.ts'

const logger = rootLogger.namespace('app-tracking')
const quietMs = 10_000
const displayIntervalMs = 60_000
/** The level of status bars, which belong to no shared application. */
const statusLevel = 25

export type TrackedWindow = Pick<WindowData, 'id' | 'owner' | 'w' | 'h' | 'fullscreen' | 'level'>

interface SharedApp {
  name: string
  windows: { width: number; height: number }[]
  fullscreen: boolean
  partOfFullDisplay: boolean
}

interface AppTrackingDeps {
  metrics: Pick<MetricsService, 'addEvent'>
  readWindows(): Promise<readonly TrackedWindow[]>
  /** Whether applications are reported by numbers in place of their names. */
  isAnonymous(): Promise<boolean>
}

interface TrackedSession {
  readonly scope: Scope
  readonly scheduleSend: () => void
  stopRepeating?: () => void
  isSharingFullDisplay: boolean
  sharedIds: number[]
  sentIds: Set<number>
  sentApps: SharedApp[]
}

/** Reports which applications the local user shares, with the sizes of their windows, whenever that changes. */
export class AppTrackingService {
  readonly #deps: AppTrackingDeps
  /** An application keeps its number from one session to the next. */
  readonly #anonymousNames = new Map<string, string>()
  #session?: TrackedSession

  constructor(deps: AppTrackingDeps) {
    this.#deps = deps
  }

  /** Tracks until the scope ends, which also cancels a report that is still waiting. */
  start(scope: Scope): void {
    const send = () =>
      this.#send(session).catch((error: unknown) => {
        logger.report('Failed to send metrics for shared apps', error)
      })
    const session: TrackedSession = {
      scope,
      scheduleSend: debounce(() => void send(), quietMs, { signal: scope.signal }),
      isSharingFullDisplay: false,
      sharedIds: [],
      sentIds: new Set(),
      sentApps: [],
    }
    this.#session = session
  }

  trackSharedWindows(shares: ReadonlyMap<number, SharedWindowEntry>): void {
    const session = this.#session
    if (!session) return
    session.sharedIds = [...shares.keys()]
    session.isSharingFullDisplay = [...shares.values()].some(({ type }) => type === SurfaceType.DISPLAY)
    session.stopRepeating?.()
    // The windows of a shared display come and go without a change of the share.
    if (session.isSharingFullDisplay) {
      session.stopRepeating = session.scope.every(displayIntervalMs, session.scheduleSend)
    }
    session.scheduleSend()
  }

  async #send(session: TrackedSession): Promise<void> {
    const [windows, isAnonymous] = await Promise.all([this.#deps.readWindows(), this.#deps.isAnonymous()])
    if (session.scope.hasEnded) return
    const { isSharingFullDisplay, sharedIds } = session
    const ids = isSharingFullDisplay
      ? windows.filter(({ level }) => level !== statusLevel).map(({ id }) => id)
      : sharedIds
    if (isEqual(new Set(ids), session.sentIds)) return
    session.sentIds = new Set(ids)

    const shared = ids.flatMap((wid) => windows.find(({ id }) => id === wid) ?? [])
    const named = isAnonymous ? shared.map((window) => ({ ...window, owner: this.#anonymise(window.owner) })) : shared
    const apps = groupByApp(named, isSharingFullDisplay)
    if (isEqual(apps, session.sentApps)) return
    session.sentApps = apps
    await this.#deps.metrics.addEvent(MetricsEventTypes.APP_TRACKING_EVENT, { apps })
  }

  #anonymise(owner: string): string {
    return ensureValue(this.#anonymousNames, owner, () => `app-${this.#anonymousNames.size + 1}`)
  }
}

/** Sorts by code units, so that the order doesn't depend on the user's language. */
function groupByApp(windows: readonly TrackedWindow[], partOfFullDisplay: boolean): SharedApp[] {
  const apps = new Map<string, SharedApp>()
  for (const { owner, w, h, fullscreen } of windows) {
    const app = ensureValue(apps, owner, (): SharedApp => ({ name: owner, windows: [], fullscreen, partOfFullDisplay }))
    app.windows.push({ width: w, height: h })
  }
  return [...apps.values()].sort((first, second) => (first.name < second.name ? -1 : 1))
}
