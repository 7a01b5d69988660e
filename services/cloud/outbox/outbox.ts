import { randomUUID } from 'node:crypto'
import type { Documents } from '../documents/documents.ts'

/** A mail that nobody carries away: it is read on the outbox page. */
export interface Mail {
  to: string
  template: { name: string; data: Record<string, string> }
}

/** Takes mails. They lie beside those that the application writes itself, in the collection `mail`. */
export class Outbox {
  readonly #documents: Documents

  constructor(documents: Documents) {
    this.#documents = documents
  }

  send(to: string, name: string, data: Record<string, string>): void {
    this.#documents.put(`mail/${randomUUID()}`, { to, template: { name, data } } satisfies Mail)
  }

  /** The newest first. */
  list(): { mail: Mail; sentAt: Date }[] {
    const documents = this.#documents.list('mail').sort((a, b) => (a.createTime < b.createTime ? 1 : -1))
    return documents.map(({ data, createTime }) => ({ mail: data as unknown as Mail, sentAt: new Date(createTime) }))
  }
}
