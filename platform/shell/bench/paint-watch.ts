import { once } from 'node:events'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'

/** Serves a page that reports its first paint, and waits for that report. */
export class PaintWatch {
  readonly #server: Server
  readonly #painted = new Map<string, () => void>()
  #last = 0

  private constructor() {
    this.#server = createServer((request, response) => {
      const { pathname, searchParams } = new URL(request.url!, 'http://localhost')
      if (pathname === '/painted') this.#painted.get(searchParams.get('page')!)?.()
      response.writeHead(200, { 'content-type': 'text/html' }).end(this.page)
    })
  }

  static async open(): Promise<PaintWatch> {
    const watch = new PaintWatch()
    watch.#server.listen(0, '127.0.0.1')
    await once(watch.#server, 'listening')
    return watch
  }

  get origin(): string {
    return `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}`
  }

  get page(): string {
    return `<!doctype html><title>Benchmark</title><h1>Painted</h1><script>
      new PerformanceObserver(() => fetch('${this.origin}/painted' + location.search, { mode: 'no-cors' }))
        .observe({ type: 'paint', buffered: true })
    </script>`
  }

  /** Returns the milliseconds until the page opened with the given query has been painted. */
  async time(open: (query: string) => void): Promise<number> {
    const page = String(++this.#last)
    const painted = new Promise<void>((resolve) => this.#painted.set(page, resolve))
    const start = performance.now()
    open(`?page=${page}`)
    await painted
    return performance.now() - start
  }

  close(): void {
    this.#server.close()
    this.#server.closeAllConnections()
  }
}
