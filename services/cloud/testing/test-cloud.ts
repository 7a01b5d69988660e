import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { startCloud } from '../cloud.ts'
import { makePerson } from './client.ts'

/** An empty folder for one test. */
export function makeFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'cloud-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  return folder
}

/** A cloud for one test and a way to people who use it. */
export async function startTestCloud(options: { silenceLimit?: number } = {}) {
  const running = await startCloud({
    folder: makeFolder(),
    port: 0,
    conferenceAddress: 'http://127.0.0.1:1',
    ...options,
  })
  onTestFinished(running.close)
  const people = async (...names: string[]) => {
    const made = await Promise.all(names.map((name) => makePerson(running.port, name)))
    onTestFinished(async () => void (await Promise.all(made.map((person) => person.end()))))
    return made
  }
  return { ...running, people }
}
