import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { compileFunction } from 'node:vm'
import { expect, onTestFinished, test, vi } from 'vitest'
import { adaptLibraryFile } from './adaptations.ts'

interface Pings {
  connection: { sendIQ2(request: unknown, options: { timeout: number }): Promise<void> }
  startInterval(address: string): void
}

/** Loads the library's pings without a page. */
function loadPings(): new (options: Record<string, unknown>) => Pings {
  const file = 'modules/xmpp/strophe.ping.js'
  const place = createRequire(import.meta.url).resolve(`@lyno/lib-jitsi-meet/dist/${file}`)
  const request = { c: () => request }
  const silent = { info() {}, warn() {}, error() {} }
  const stubs: Record<string, unknown> = {
    'strophe.js': { Strophe: { NS: {} }, $iq: () => request },
    '@jitsi/logger': { getLogger: () => silent },
    '../util/GlobalOnErrorHandler': { callErrorHandler() {} },
  }
  const exports = {} as { default: ReturnType<typeof loadPings> }
  const run = compileFunction(adaptLibraryFile(file, readFileSync(place, 'utf8')), ['exports', 'require'])
  run(exports, (name: string) => stubs[name] ?? createRequire(place)(name))
  return exports.default
}

test.each([
  ['given up when its server is silent', Infinity, 1],
  ['kept when its server speaks again before it answers them', 44_000, 0],
])('after four pings in vain, a connection is %s', async (_outcome, speaksAt, timesGivenUp) => {
  vi.useFakeTimers({ now: 0 })
  vi.stubGlobal('window', globalThis)
  onTestFinished(() => {
    vi.useRealTimers()
    vi.unstubAllGlobals()
  })
  const giveUp = vi.fn()
  const pings = new (loadPings())({
    pingOptions: { threshold: 4 },
    getTimeSinceLastServerResponse: () => Date.now() - (Date.now() < speaksAt ? 0 : speaksAt),
    onPingThresholdExceeded: giveUp,
  })
  pings.connection = {
    sendIQ2: (_request, { timeout }) => new Promise((_, reject) => void setTimeout(reject, timeout)),
  }
  pings.startInterval('server')
  await vi.advanceTimersByTimeAsync(46_000)
  expect(giveUp).toHaveBeenCalledTimes(timesGivenUp)
})
