import type { ChatFiles } from '@orvelle/lib-ipc/contracts/chat-files.ts'

/** The chat-data folder in memory. */
export class MemoryFiles implements ChatFiles {
  readonly texts = new Map<string, string>()

  async ensureFolder() {}

  async list(folder: string) {
    return [...this.texts]
      .filter(([path]) => path.slice(0, path.lastIndexOf('/')) === folder)
      .map(([path, text]) => ({ name: path.slice(folder.length + 1), size: text.length }))
  }

  async read(path: string) {
    return this.texts.has(path) ? new TextEncoder().encode(this.texts.get(path)) : undefined
  }

  async replace(path: string, text: string) {
    this.texts.set(path, text)
  }

  async create(path: string, bytes: Uint8Array) {
    if (this.texts.has(path)) return undefined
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
