import { mkdtempSync, rmSync, symlinkSync, watch } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { InstanceLock, type SecondInstance } from './instance-lock.ts'

vi.mock('node:fs', { spy: true })

const message = (link: string) => ({ argv: ['orvelle', link], workingDirectory: '/tmp', additionalData: null })

function temporaryFolder(): string {
  const folder = mkdtempSync(path.join(tmpdir(), 'instance-lock-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  return folder
}

test('one instance holds a folder and receives the command lines of later ones until it exits', async () => {
  const folder = temporaryFolder()
  const [first, second] = [new InstanceLock(folder), new InstanceLock(folder)]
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

test('command lines also arrive when other programs hold all watches that the system gives', async () => {
  vi.mocked(watch).mockImplementationOnce(() => {
    throw new Error('System limit for number of file watchers reached')
  })
  const folder = temporaryFolder()
  const lock = new InstanceLock(folder)
  onTestFinished(() => lock.release())
  const heard: SecondInstance[] = []
  lock.listen((instance) => heard.push(instance))
  await sleep(50) // By then it has looked for earlier ones.
  new InstanceLock(folder).tell(message('ov://join'))
  await expect.poll(() => heard, { timeout: 5000 }).toEqual([message('ov://join')])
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

test('a start on a full disk leaves the folder to the next one', () => {
  const folder = temporaryFolder()
  symlinkSync('/dev/full', path.join(folder, 'space'))
  expect(() => new InstanceLock(folder).take()).toThrow('the disk is full')
  const next = new InstanceLock(folder)
  expect(next.take()).toBe(true)
  next.release()
})
