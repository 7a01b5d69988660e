import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { expect, onTestFinished, test, vi } from 'vitest'
import { InstanceLock, type SecondInstance } from './instance-lock.ts'

function temporaryFolder(): string {
  const folder = mkdtempSync(path.join(tmpdir(), 'instance-lock-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  return folder
}

test('one instance holds a folder and receives the command lines of later ones until it exits', async () => {
  const folder = temporaryFolder()
  const [first, second] = [new InstanceLock(folder), new InstanceLock(folder)]
  const message = (link: string) => ({ argv: ['orvelle', link], workingDirectory: '/tmp', additionalData: null })
  second.tell(message('ov://an-earlier-run'))
  expect(first.take()).toBe(true)
  // The machine learns the right time only after the start.
  vi.useFakeTimers({ toFake: ['Date'], now: 0 })
  onTestFinished(() => void vi.useRealTimers())
  expect(second.take()).toBe(false)
  second.tell(message('ov://before-it-listens'))
  const heard: SecondInstance[] = []
  first.listen((instance) => heard.push(instance))
  await expect.poll(() => heard).toEqual([message('ov://before-it-listens')])
  second.tell(message('ov://join?x=ä'))
  await expect.poll(() => heard[1]).toEqual(message('ov://join?x=ä'))

  first.release()
  expect(second.take()).toBe(true)
  second.release()
})

test('a start that has only begun to take the folder keeps no other one from it', () => {
  const folder = temporaryFolder()
  const lock = new InstanceLock(folder)
  const other = new DatabaseSync(path.join(folder, 'instance.lock'))
  other.exec('BEGIN; SELECT * FROM sqlite_schema')
  expect(lock.take()).toBe(true)
  other.close()
  lock.release()
})
