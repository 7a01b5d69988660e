import { onTestFinished, vi } from 'vitest'
import type { InitConfiguration, LogEvent } from '../config/init-configuration.ts'
import { createTolvaneLogs } from '../tolvane-logs.ts'

const deployment = {
  defaultSite: 'logs.example',
  governmentSite: 'gov.logs.example',
  pciIntakeHost: 'pci.logs.example',
  intakePrefix: 'intake-',
  documentationSite: 'https://docs.example',
}

/** A page with a clock that the test moves, a silent console, and an intake that answers with `intake.status`. */
export function openPage() {
  vi.useFakeTimers()
  const intake = { status: 202, requests: [] as { url: string; init: RequestInit; status: number }[] }
  const pageFetch = vi.fn(async (_url: string) => new Response())
  vi.stubGlobal('fetch', async (url: string, init: RequestInit) => {
    if (!url.includes('tv-api-key')) return pageFetch(url)
    intake.requests.push({ url, init, status: intake.status })
    return new Response(null, { status: intake.status })
  })
  const shown: string[] = []
  for (const method of ['info', 'warn', 'error'] as const) {
    vi.spyOn(console, method).mockImplementation((...args) => shown.push(args.join(' ')))
  }
  onTestFinished(() => {
    for (const [name] of document.cookie.matchAll(/[\w-]+(?==)/g)) document.cookie = `${name}=;path=/;max-age=0`
    localStorage.clear()
    vi.unstubAllGlobals()
    vi.useRealTimers()
  })

  function createClient() {
    Reflect.deleteProperty(globalThis, 'TV_LOGS')
    const client = createTolvaneLogs(deployment)
    onTestFinished(client.stop)
    const init = (options: Partial<InitConfiguration> = {}) => {
      client.init({
        clientToken: 'token',
        service: 'app',
        telemetrySampleRate: 0,
        forwardErrorsToLogs: false,
        ...options,
      })
      return client
    }
    return { client, init }
  }

  /** Lets every open batch go out, and returns all events that the intake has taken on a track. */
  async function received(track = 'logs'): Promise<LogEvent[]> {
    await vi.advanceTimersByTimeAsync(30_000)
    const taken = intake.requests.filter(({ url, status }) => status < 300 && url.includes(`/${track}?`))
    return taken.flatMap(({ init }) => String(init.body).split('\n')).map((line) => JSON.parse(line) as LogEvent)
  }

  const start = (options?: Partial<InitConfiguration>) => createClient().init(options)
  const messages = async () => (await received()).map(({ message }) => message)
  return { intake, pageFetch, shown, createClient, start, received, messages }
}
