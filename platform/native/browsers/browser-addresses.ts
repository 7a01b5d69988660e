import { SerialTaskQueue } from '@orvelle/lib-base/serial-task-queue.ts'
import { withTimeout } from '@orvelle/lib-base/with-timeout.ts'
import type { ListedWindow } from '../windows/describe-window.ts'
import { AccessibleBrowsers } from './accessible-browsers.ts'

const limitMs = 1000
/** A browser tells nothing about a page that it has only just opened. */
const repeatMs = 3000
const browsers = /(firefox|chrom(e|ium)|msedge|brave|opera|vivaldi|epiphany)[^/]*$/i

interface Known {
  title: string
  askedAt: number
  address?: string
}

/** The web addresses that some windows show. A question takes a moment, so the answer is there for a later call. */
export class BrowserAddresses {
  readonly #onFound: () => void
  /** By window id. */
  readonly #known = new Map<number, Known>()
  readonly #questions = new SerialTaskQueue()
  #wanted: ReadonlySet<number> = new Set()

  constructor(onFound: () => void) {
    this.#onFound = onFound
  }

  /** Asks about these windows alone, as far as they are browsers. */
  follow(windows: readonly number[]): void {
    this.#wanted = new Set(windows)
    for (const id of this.#known.keys()) if (!this.#wanted.has(id)) this.#known.delete(id)
  }

  /** The last known address. A new title means that the window shows another page. */
  of({ id, pid, title, executable }: ListedWindow): string | undefined {
    if (!this.#wanted.has(id) || !browsers.test(executable)) return undefined
    const known = this.#known.get(id)
    const now = performance.now()
    if (known?.title === title && (known.address || now - known.askedAt < repeatMs)) return known.address
    const asked: Known = { title, askedAt: now }
    this.#known.set(id, asked)
    void this.#questions.add(async () => {
      if (this.#known.get(id) !== asked) return
      asked.address = await askBrowser(pid, title)
      if (asked.address && this.#known.get(id) === asked) this.#onFound()
    })
    return undefined
  }
}

/** A browser that is busy or doesn't answer is one without an address. */
async function askBrowser(pid: number, title: string): Promise<string | undefined> {
  const opening = AccessibleBrowsers.open()
  try {
    return await withTimeout(
      opening.then((open) => open?.addressOf(pid, title)),
      limitMs,
    )
  } catch {
    return undefined
  } finally {
    void opening.then(
      (open) => open?.close(),
      () => {},
    )
  }
}
