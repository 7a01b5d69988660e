import { spawn, type ChildProcess, type StdioOptions } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { findChromium } from '../engine/find-chromium.mjs'

/** An unmodified Chromium with its own profile. */
export class BareEngine {
  readonly folder = mkdtempSync(path.join(tmpdir(), 'bare-engine-'))
  #process: ChildProcess | undefined

  start(args: readonly string[], stdio: StdioOptions = 'ignore'): ChildProcess {
    const always = [`--user-data-dir=${this.folder}`, '--no-first-run']
    const sandbox = process.getuid?.() === 0 ? ['--no-sandbox'] : []
    this.#process = spawn(findChromium()!, [...always, ...sandbox, ...args], { stdio })
    return this.#process
  }

  async stop(): Promise<void> {
    const ended = once(this.#process!, 'exit')
    this.#process!.kill()
    await ended
  }

  remove(): void {
    rmSync(this.folder, { recursive: true, force: true, maxRetries: 5 })
  }
}
