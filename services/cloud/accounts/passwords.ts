import { randomBytes, scrypt, timingSafeEqual } from 'node:crypto'

const hashLength = 32
/**
 * 32 MB per hash. Allocations this large are returned to the system at once, while smaller ones stay in the process.
 */
const cost = { N: 2 ** 15, r: 8, p: 1, maxmem: 64 * 1024 * 1024 }

/** Runs in the thread pool. */
const hash = (password: string, salt: Buffer) =>
  new Promise<Buffer>((resolve, reject) => {
    scrypt(password.normalize('NFKC'), salt, hashLength, cost, (error, key) => (error ? reject(error) : resolve(key)))
  })

/** Returns a password's stored form: its salt and its hash. */
export async function hashPassword(password: string): Promise<string> {
  const salt = randomBytes(16)
  return `${salt.toString('hex')}:${(await hash(password, salt)).toString('hex')}`
}

export async function isPassword(password: string, kept: string): Promise<boolean> {
  const [salt, wanted] = kept.split(':').map((part) => Buffer.from(part, 'hex'))
  return timingSafeEqual(wanted!, await hash(password, salt!))
}
