import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { expect, onTestFinished, test } from 'vitest'
import { InstanceLock, type SecondInstance } from './instance-lock.ts'

function temporaryFolder(): string {
  const folder = mkdtempSync(path.join(tmpdir(), 'instance-lock-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  return folder
}

test('one instance holds a folder and receives the command lines of later ones until it exits', async () => {
  const folder = temporaryFolder()
  const [first, second] = [new InstanceLock(folder), new InstanceLock(folder)]
  expect(first.take()).toBe(true)
  const heard = new Promise<SecondInstance>((resolve) => first.listen(resolve))

  expect(second.take()).toBe(false)
  const instance = { argv: ['orvelle', 'ov://join?x=ä'], workingDirectory: '/tmp', additionalData: null }
  second.tell(instance)
  expect(await heard).toEqual(instance)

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
