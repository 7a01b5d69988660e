import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, watch, writeFileSync, type FSWatcher } from 'node:fs'
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'

/** What a second start tells the first one. */
export interface SecondInstance {
  argv: string[]
  workingDirectory: string
  additionalData: unknown
}

/**
 * Makes a user data folder belong to one instance. The lock is a database's: the system lets go of it when the process
 * ends, however it ends. Later instances leave their command line as a file in a folder that the first one watches.
 */
export class InstanceLock {
  readonly #mailbox: string
  readonly #lock: DatabaseSync
  #watcher: FSWatcher | undefined

  constructor(userData: string) {
    this.#mailbox = path.join(userData, 'second-instances')
    mkdirSync(this.#mailbox, { recursive: true, mode: 0o700 })
    this.#lock = new DatabaseSync(path.join(userData, 'instance.lock'))
  }

  /** False when another instance holds the folder. */
  take(): boolean {
    try {
      this.#lock.exec('BEGIN EXCLUSIVE')
      return true
    } catch (error) {
      if ((error as { errcode?: number }).errcode === databaseIsLocked) return false
      throw error
    }
  }

  release(): void {
    this.#watcher?.close()
    this.#lock.close()
  }

  listen(onSecondInstance: (instance: SecondInstance) => void): void {
    const letters = () => readdirSync(this.#mailbox).filter((name) => name.endsWith('.json'))
    for (const name of letters()) rmSync(path.join(this.#mailbox, name)) // Left for an instance that has ended.
    this.#watcher = watch(this.#mailbox, () => {
      for (const name of letters()) {
        const file = path.join(this.#mailbox, name)
        const instance = JSON.parse(readFileSync(file, 'utf8')) as SecondInstance
        rmSync(file)
        onSecondInstance(instance)
      }
    })
    this.#watcher.unref()
  }

  /** Hands over to the instance that holds the folder. */
  tell(instance: SecondInstance): void {
    const file = path.join(this.#mailbox, `${process.pid}-${Date.now()}`)
    writeFileSync(file, JSON.stringify(instance), { mode: 0o600 })
    renameSync(file, `${file}.json`) // It comes into sight whole.
  }
}

const databaseIsLocked = 5
