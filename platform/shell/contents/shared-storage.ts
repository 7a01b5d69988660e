import { once } from 'node:events'
import { pagesOrigin } from '../messages/pages.ts'
import type { Page } from './page.ts'

/** The pages' `localStorage`, for windows to which Chromium gives none. */
class SharedStorage {
  readonly #keeper: Page
  readonly #pages = new Set<Page>()
  #items = new Map<string, string>()

  private constructor(keeper: Page) {
    this.#keeper = keeper
    keeper.ipc.on('storage', (_event, items: Map<string, string>) => {
      const gone = [...this.#items.keys()].filter((key) => !items.has(key))
      this.#items = items
      for (const key of gone) this.#tell(undefined, key, null)
    })
    keeper.ipc.on('stored', (_event, key: string, value: string | null) => this.#change(undefined, key, value))
  }

  /** Loads the hidden page that has the real storage. */
  static async open(keeper: Page): Promise<SharedStorage> {
    const storage = new SharedStorage(keeper)
    await Promise.all([once(keeper.ipc, 'storage'), keeper.loadURL(`${pagesOrigin}/shell/storage.html`)])
    return storage
  }

  /** Serves the storage to a page until the page is destroyed. */
  serve(page: Page): void {
    this.#pages.add(page)
    page.once('destroyed', () => this.#pages.delete(page))
    page.ipc.on('shell:storage', (event) => (event.returnValue = this.#items))
    page.ipc.on('shell:store', (_event, key: string, value: string | null) => {
      this.#change(page, key, value)
      this.#keeper.send('store', key, value)
    })
  }

  #change(author: Page | undefined, key: string, value: string | null): void {
    if (value === null) this.#items.delete(key)
    else this.#items.set(key, value)
    this.#tell(author, key, value)
  }

  #tell(author: Page | undefined, key: string, value: string | null): void {
    for (const page of this.#pages) if (page !== author) page.send('shell:stored', key, value)
  }
}

let shared: Promise<SharedStorage> | undefined

/** Returns the storage, which is opened on first use. */
export function sharedStorage(openHiddenPage: () => Page): Promise<SharedStorage> {
  shared ??= SharedStorage.open(openHiddenPage())
  shared.catch(() => (shared = undefined)) // The next caller retries.
  return shared
}
