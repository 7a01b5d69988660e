import fs from 'node:fs'
import path from 'node:path'

const sizeLimitBytes = 5_242_880

/** A text file that grows line by line. When it is full it becomes NAME.old.log, in place of an earlier one. */
export class LogFile {
  readonly #path: string
  #descriptor: number | undefined
  #size = 0
  #isFailing = false

  constructor(path: string) {
    this.#path = path
  }

  /** Returns only when the system has the line, so that a crash loses none; it never fails the caller. */
  write(line: string): void {
    // A full disk may have taken half of the last line.
    const bytes = Buffer.from(`${this.#isFailing ? '\n' : ''}${line}\n`)
    try {
      if (this.#descriptor !== undefined && this.#size + bytes.length > sizeLimitBytes) this.#putAside()
      this.#descriptor ??= this.#open()
      fs.appendFileSync(this.#descriptor, bytes)
      this.#size += bytes.length
      this.#isFailing = false
    } catch (error) {
      // Said once, and not on the console or as a warning: both end in this file.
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

  #putAside(): void {
    fs.closeSync(this.#descriptor!)
    this.#descriptor = undefined
    fs.renameSync(this.#path, this.#path.replace(/\.log$/, '.old.log'))
  }
}
