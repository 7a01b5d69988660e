import {
  type FSWatcher,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  unwatchFile,
  watch,
  watchFile,
  writeFileSync,
} from 'node:fs'
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'

/** What a second instance passes to the first. */
export interface SecondInstance {
  argv: string[]
  workingDirectory: string
  additionalData: unknown
}

/** The application can't keep its data. The message is written for the user. */
export class FolderError extends Error {
  constructor(folder: string, cause: unknown) {
    const isFull = ['ENOSPC', 'EDQUOT'].includes((cause as { code?: string }).code ?? '')
    super(`Orvelle can't write to ${folder}${isFull ? ', because the disk is full' : ''}.`, { cause })
  }
}

/**
 * Gives one instance exclusive use of a user data folder. The lock is an SQLite lock, which the system releases however
 * the process ends. Later instances write their command line to a folder that the first one watches.
 */
export class InstanceLock {
  readonly #folder: string
  readonly #inbox: string
  readonly #lock: DatabaseSync
  #watcher: FSWatcher | undefined

  constructor(userData: string) {
    this.#folder = userData
    this.#inbox = path.join(userData, 'second-instances')
    try {
      mkdirSync(this.#inbox, { recursive: true, mode: 0o700 })
      this.#lock = new DatabaseSync(path.join(userData, 'instance.lock'))
    } catch (error) {
      throw new FolderError(userData, error)
    }
  }

  /**
   * Returns false if another instance holds the folder. Of several starts at the same moment one always gets it: an
   * exclusive transaction, which takes several locks one after the other, would let two starts block each other.
   */
  take(): boolean {
    const leftOver = this.#messages() // If this gets the folder, an earlier run ended before it had read them.
    try {
      this.#lock.exec('BEGIN IMMEDIATE')
    } catch (error) {
      if ((error as { errcode?: number }).errcode === databaseIsLocked) return false
      throw new FolderError(this.#folder, error)
    }
    this.#checkSpace()
    for (const file of leftOver) rmSync(file, { force: true })
    return true
  }

  #checkSpace(): void {
    const file = path.join(this.#folder, 'space')
    try {
      writeFileSync(file, Buffer.alloc(neededBytes))
    } catch (error) {
      this.release() // The next start may find space while the user still reads the message.
      throw new FolderError(this.#folder, error)
    } finally {
      rmSync(file, { force: true })
    }
  }

  release(): void {
    this.#watcher?.close()
    unwatchFile(this.#inbox)
    this.#lock.close()
  }

  listen(onSecondInstance: (instance: SecondInstance) => void): void {
    const readMessages = () => {
      for (const file of this.#messages()) {
        const instance = JSON.parse(readFileSync(file, 'utf8')) as SecondInstance
        rmSync(file)
        onSecondInstance(instance)
      }
    }
    try {
      this.#watcher = watch(this.#inbox, readMessages).unref()
    } catch {
      // The system gives each user a number of watches, and editors and build tools can hold them all.
      watchFile(this.#inbox, { persistent: false, interval: lookIntervalMs }, readMessages)
    }
    setImmediate(readMessages) // A start at the same moment may have been faster with its message.
  }

  /** Passes a command line to the instance that holds the folder. */
  tell(instance: SecondInstance): void {
    const file = path.join(this.#inbox, `${process.pid}-${Date.now()}`)
    try {
      writeFileSync(file, JSON.stringify(instance), { mode: 0o600 })
      renameSync(file, `${file}.json`) // The watcher must not see a half-written file.
    } catch (error) {
      throw new FolderError(this.#folder, error)
    }
  }

  #messages(): string[] {
    const names = readdirSync(this.#inbox).filter((name) => name.endsWith('.json'))
    return names.map((name) => path.join(this.#inbox, name))
  }
}

const databaseIsLocked = 5
/** On a full disk, Chromium starts but never opens a window. */
const neededBytes = 1024 * 1024
const lookIntervalMs = 1000
