import type { ChatFiles } from '@orvelle/lib-ipc/contracts/chat-files.ts'

/** The chat-data folder in memory, for tests and for the page outside the application. */
export class MemoryFiles implements ChatFiles {
  readonly texts = new Map<string, string>()
  /** The attachments, which needn't be text. */
  readonly #bytes = new Map<string, Uint8Array<ArrayBuffer>>()

  async ensureFolder() {}

  async list(folder: string) {
    return [...this.texts]
      .filter(([path]) => path.slice(0, path.lastIndexOf('/')) === folder)
      .map(([path, text]) => ({ name: path.slice(folder.length + 1), size: text.length }))
  }

  async read(path: string) {
    const text = this.texts.get(path)
    return text === undefined ? undefined : (this.#bytes.get(path) ?? new TextEncoder().encode(text))
  }

  async replace(path: string, text: string) {
    this.texts.set(path, text)
  }

  async create(path: string, bytes: Uint8Array) {
    if (this.texts.has(path)) return undefined
    this.#bytes.set(path, bytes.slice())
    this.texts.set(path, new TextDecoder().decode(bytes))
    return path
  }

  async move(from: string, to: string) {
    this.texts.set(to, this.texts.get(from)!)
    this.texts.delete(from)
  }

  async remove(path: string) {
    this.texts.delete(path)
  }

  async open() {
    return ''
  }

  idsIn(path: string): string[] {
    return (JSON.parse(this.texts.get(path) ?? '[]') as { id: string }[]).map(({ id }) => id)
  }
}
