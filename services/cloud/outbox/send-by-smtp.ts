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

/** Many servers refuse the first mail from a sender that they don't know, and take it some minutes later. */
const retryDelaysMs = [60_000, 300_000, 900_000]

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

  async function deliver(path: string, [retryDelayMs, ...laterDelaysMs] = retryDelaysMs): Promise<void> {
    const mail = documents.read(path, mailSchema)
    if (!mail) return
    const { subject, text, link } = mailText(mail, origin)
    let state: 'SUCCESS' | 'ERROR' | 'RETRY' = 'SUCCESS'
    try {
      await transport.sendMail({ from, to: mail.to, subject, text: link ? `${text}\n\n${link}\n` : `${text}\n` })
    } catch (error) {
      const { message, responseCode } = error as Error & { responseCode?: number }
      const isFinal = retryDelayMs === undefined || (responseCode !== undefined && responseCode >= 500)
      state = isFinal ? 'ERROR' : 'RETRY'
      console.error(`The mail to ${mail.to} could not be sent${isFinal ? '' : ' yet'}: ${message}`)
    }
    if (isStopped) return
    documents.patch(path, { delivery: { state } })
    if (state === 'RETRY') setTimeout(() => void deliver(path, laterDelaysMs), retryDelayMs).unref()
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
