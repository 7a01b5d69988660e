import fs from 'node:fs'
import path from 'node:path'

const sizeLimitBytes = 5_242_880

/** An append-only log file. When it is full it is renamed to NAME.old.log, replacing an earlier one. */
export class LogFile {
  readonly #path: string
  #descriptor: number | undefined
  #size = 0
  #isFailing = false

  constructor(path: string) {
    this.#path = path
  }

  /** Writes synchronously, so that a crash loses no line. Never throws. */
  write(line: string): void {
    // After a failure, such as a full disk, the file may end in half a line.
    const bytes = Buffer.from(`${this.#isFailing ? '\n' : ''}${line}\n`)
    try {
      if (this.#descriptor !== undefined && this.#size + bytes.length > sizeLimitBytes) this.#rotate()
      this.#descriptor ??= this.#open()
      fs.appendFileSync(this.#descriptor, bytes)
      this.#size += bytes.length
      this.#isFailing = false
    } catch (error) {
      // Report once, and directly to stderr: the console and Node's warnings are both written to this file.
      if (!this.#isFailing) process.stderr.write(`Can't write ${this.#path}: ${String(error)}\n`)
      this.#isFailing = true
    }
  }

  #open(): number {
    fs.mkdirSync(path.dirname(this.#path), { recursive: true })
    const descriptor = fs.openSync(this.#path, 'a')
    this.#size = fs.fstatSync(descriptor).size
    return descriptor
  }

  #rotate(): void {
    fs.closeSync(this.#descriptor!)
    this.#descriptor = undefined
    fs.renameSync(this.#path, this.#path.replace(/\.log$/, '.old.log'))
  }
}
