import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { type CloudOptions, startCloud } from '../cloud.ts'
import { makeNewcomer, makePerson } from './client.ts'

/** An empty folder for one test. */
export function makeFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'cloud-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  return folder
}

/** Starts a cloud for one test and returns helpers that create its users. */
export async function startTestCloud(options: Partial<CloudOptions> = {}) {
  const folder = options.folder ?? makeFolder()
  const running = await startCloud({
    folder,
    port: 0,
    conferenceAddress: 'http://127.0.0.1:1',
    ...options,
  })
  onTestFinished(running.close)
  const people = async (...names: string[]) => {
    const made = await Promise.all(names.map((name) => makePerson({ port: running.port, folder }, name)))
    onTestFinished(async () => void (await Promise.all(made.map((person) => person.end()))))
    return made
  }
  const newcomer = async (name: string) => {
    const made = await makeNewcomer(running.port, name)
    onTestFinished(made.end)
    return made
  }
  return { ...running, people, newcomer }
}
