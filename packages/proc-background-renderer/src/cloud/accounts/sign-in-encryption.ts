/** IV, tag and ciphertext in hex digits. */
const recordForm = /^([0-9a-f]{24}):([0-9a-f]{32}):((?:[0-9a-f]{2})+)$/
const tagLength = 16

export async function encrypt(plaintext: string, key: string): Promise<string> {
  const iv = crypto.getRandomValues(new Uint8Array(12))
  const bytes = new TextEncoder().encode(plaintext)
  const sealed = new Uint8Array(await crypto.subtle.encrypt({ name: 'AES-GCM', iv }, await cipherKey(key), bytes))
  const [ciphertext, tag] = [sealed.subarray(0, -tagLength), sealed.subarray(-tagLength)]
  return [iv, tag, ciphertext].map(toHex).join(':')
}

export async function decrypt(record: string, key: string): Promise<string> {
  const [, iv, tag, ciphertext] = recordForm.exec(record) ?? []
  if (!iv) throw new Error('Invalid encrypted data format')
  const sealed = fromHex(`${ciphertext}${tag}`)
  const bytes = await crypto.subtle.decrypt({ name: 'AES-GCM', iv: fromHex(iv) }, await cipherKey(key), sealed)
  return new TextDecoder().decode(bytes)
}

async function cipherKey(key: string): Promise<CryptoKey> {
  const bytes = new TextEncoder().encode(key)
  if (bytes.length !== 32) throw new RangeError('The key of the stored sign-in must have 32 characters')
  return crypto.subtle.importKey('raw', bytes, 'AES-GCM', false, ['encrypt', 'decrypt'])
}

export const toHex = (bytes: Uint8Array) => Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('')
const fromHex = (digits: string) => Uint8Array.from(digits.match(/../g)!, (byte) => Number.parseInt(byte, 16))
