import { randomUUID } from 'node:crypto'
import { type Mail, mailSchema, type MailTemplate } from '../backend/records.ts'
import type { Documents } from '../documents/documents.ts'

/** The mails to be sent. They lie beside those that the application writes itself, in the collection `mail`. */
export class Outbox {
  readonly #documents: Documents

  constructor(documents: Documents) {
    this.#documents = documents
  }

  /** `sender` is the address of the account that sends an invitation. */
  send(to: string, name: MailTemplate, data: Record<string, string>, sender?: string): void {
    this.#documents.put(`mail/${randomUUID()}`, {
      to,
      template: { name, data },
      ...(sender && { sender }),
    } satisfies Mail)
  }

  /** The newest first. */
  list(): { mail: Mail; sentAt: Date }[] {
    const documents = this.#documents.list('mail').sort((a, b) => (a.createTime < b.createTime ? 1 : -1))
    return documents.flatMap((document) => {
      const mail = document.as(mailSchema)
      return mail ? [{ mail, sentAt: new Date(document.createTime) }] : []
    })
  }
}
