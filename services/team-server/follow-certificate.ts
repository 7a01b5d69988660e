import type { Server } from 'node:https'
import { log } from './log.ts'

const betweenLooksMs = 5000

export interface Certificate {
  cert: Buffer
  key: Buffer
}

/** Uses a renewed certificate as soon as its files are complete. Open connections keep the old one, so no call ends. */
export function followCertificate(server: Server, current: Certificate, read: () => Certificate): void {
  let fault: string | undefined
  setInterval(() => {
    try {
      const found = read()
      if (!found.cert.equals(current.cert) || !found.key.equals(current.key)) {
        server.setSecureContext(found)
        current = found
        log('The new certificate is in use.')
      }
      fault = undefined
    } catch (error) {
      const { message } = error as Error
      if (message !== fault) log(`The certificate can't be renewed: ${message}`)
      fault = message
    }
  }, betweenLooksMs)
}
