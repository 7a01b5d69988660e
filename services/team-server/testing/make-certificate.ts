import { execFileSync } from 'node:child_process'
import path from 'node:path'

/** Writes a self-signed certificate for this host name, and its key. */
export function makeCertificate(folder: string, host: string): { cert: string; key: string } {
  const [cert, key] = [path.join(folder, `${host}.pem`), path.join(folder, `${host}.key`)]
  const request = `req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -days 2 -subj /CN=${host}`.split(' ')
  execFileSync('openssl', [...request, '-addext', `subjectAltName=DNS:${host}`, '-keyout', key, '-out', cert], {
    stdio: 'pipe',
  })
  return { cert, key }
}
