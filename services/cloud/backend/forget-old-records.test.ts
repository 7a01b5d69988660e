import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { Documents } from '../documents/documents.ts'
import { Store } from '../store/store.ts'
import { makeFolder } from '../testing/test-cloud.ts'
import { forgetOldRecords } from './forget-old-records.ts'

test('mails and feedback go after a time, and nothing else does', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const documents = new Documents(new Store(join(makeFolder(), 'cloud.sqlite')), { onDisk: ['session-feedback'] })
  const write = (id: string) => {
    for (const name of ['mail', 'session-feedback', 'users']) documents.put(`${name}/${id}`, { id })
  }
  write('old')
  vi.setSystemTime(Date.now() + 100 * 24 * 3600_000)
  write('new')
  onTestFinished(forgetOldRecords(documents))
  const left = () => ['mail', 'session-feedback', 'users'].flatMap((name) => documents.pathsIn(name)).sort()
  await expect.poll(left).toEqual(['mail/new', 'session-feedback/new', 'users/new', 'users/old'])
})
