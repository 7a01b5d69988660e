import { saveStorageChannel } from '@orvelle/lib-ipc/preferences/save-storage.ts'
import { beforeEach, expect, test, vi } from 'vitest'
import { EncryptedPersistence, type Persistence } from './encrypted-persistence.ts'
import { decrypt, encrypt } from './sign-in-encryption.ts'

const key = '0123456789abcdef0123456789abcdef'
const stored = new Map<string, unknown>()
const storage: Persistence = {
  _isAvailable: () => Promise.resolve(true),
  _set: async (name, value) => void stored.set(name, value),
  _get: async (name) => stored.get(name) ?? null,
  _remove: async (name) => void stored.delete(name),
  _addListener: () => {},
  _removeListener: () => {},
}
const user = { uid: 'ann', name: 'Änn' }

beforeEach(() => stored.clear())

test('an unencrypted sign-in from an older version is read, then replaced, then removed', async () => {
  const persistence = new EncryptedPersistence(storage, key)
  stored.set('user', user)
  expect(await persistence._get('user')).toEqual(user)
  await persistence._set('user', user)
  expect([...stored.keys()]).toEqual(['encrypted-user'])
  const first = stored.get('encrypted-user')
  await persistence._set('user', user)
  expect(stored.get('encrypted-user')).not.toBe(first)
  expect(await persistence._get('user')).toEqual(user)
  await persistence._remove('user')
  expect(stored.size).toBe(0)
})

test('a sign-in that was written with another key reads as signed out', async () => {
  await new EncryptedPersistence(storage, key)._set('user', user)
  expect(await new EncryptedPersistence(storage, key.toUpperCase())._get('user')).toBeNull()
  await expect(new EncryptedPersistence(storage, key.slice(16))._set('user', user)).rejects.toThrow('32 characters')
})

test('a new sign-in and its end are put on the disk at once, a renewed one in time', async () => {
  const send = vi.fn<(channel: string) => void>()
  vi.stubGlobal('ipcRenderer', { send })
  const persistence = new EncryptedPersistence(storage, key)
  await persistence._set('user', user)
  await persistence._set('user', user)
  expect(send.mock.calls).toEqual([[saveStorageChannel]])
  await persistence._remove('user')
  expect(send).toHaveBeenCalledTimes(2)
})

test('an empty key stores the sign-in unencrypted', async () => {
  const persistence = new EncryptedPersistence(storage, '')
  await persistence._set('user', user)
  expect(stored.get('user')).toEqual(user)
  expect(await persistence._get('user')).toEqual(user)
})

test('a record is IV, tag and ciphertext in hex, and anything else is rejected', async () => {
  const record = await encrypt('text', key)
  expect(record).toMatch(/^[0-9a-f]{24}:[0-9a-f]{32}:[0-9a-f]{8}$/)
  const [iv, tag, ciphertext] = record.split(':') as [string, string, string]
  const faulty = [
    `${iv}::${ciphertext}`,
    `${iv}:${tag.slice(0, 24)}:${ciphertext}`,
    `${iv}:${tag}`,
    `${record}:00`,
    'x',
  ]
  for (const text of faulty) await expect(decrypt(text, key)).rejects.toThrow('Invalid encrypted data format')
  await expect(decrypt(`${iv}:${'0'.repeat(32)}:${ciphertext}`, key)).rejects.toThrow()
  expect(await decrypt(record, key)).toBe('text')
})
