import { createTransport } from 'nodemailer'
import { mailSchema } from '../backend/records.ts'
import type { Documents } from '../documents/documents.ts'
import { mailText } from './mail-text.ts'

export interface SmtpOptions {
  /** `smtp://host:port` or `smtps://host:port`, with a user name if the server wants one. */
  url: string
  password?: string | undefined
  from: string
}

/**
 * Hands every new mail of the outbox to a mail server and notes the outcome in its record. A mail that fails stays in
 * the outbox for the operator. Returns the function that stops it.
 */
export function sendBySmtp(documents: Documents, { url, password, from }: SmtpOptions, origin: string): () => void {
  const { protocol, hostname, port, username } = new URL(url)
  const transport = createTransport({
    host: hostname,
    port: Number(port) || undefined,
    secure: protocol === 'smtps:',
    // The password never travels in the clear.
    ...(username && { auth: { user: decodeURIComponent(username), pass: password }, requireTLS: true }),
  })
  let isStopped = false

  async function deliver(path: string): Promise<void> {
    const mail = documents.read(path, mailSchema)
    if (!mail) return
    const { subject, text, link } = mailText(mail, origin)
    let state = 'SUCCESS'
    try {
      await transport.sendMail({ from, to: mail.to, subject, text: link ? `${text}\n\n${link}\n` : `${text}\n` })
    } catch (error) {
      state = 'ERROR'
      console.error(`The mail to ${mail.to} could not be sent: ${(error as Error).message}`)
    }
    if (!isStopped) documents.patch(path, { delivery: { state } })
  }

  const stopWatching = documents.watch('mail', (changes) => {
    for (const { path, before, after } of changes) if (after && !before) void deliver(path)
  })
  return () => {
    isStopped = true
    stopWatching()
    transport.close()
  }
}
