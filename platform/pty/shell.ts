import { spawn } from '@lydell/node-pty'
import { withoutOpenFiles } from '@orvelle/shell/system/without-open-files.ts'
import { PtyInput, type UnixPty } from './pty-input.ts'
import { type Grid, ScreenMirror } from './screen-mirror.ts'
import { chooseShell, shellEnvironment } from './shell-environment.ts'
import { signalSession } from './signal-session.ts'

/** Output is joined into chunks this far apart. After a pause it leaves at once. */
const chunkIntervalMs = 8
/** With this much output waiting, the program is held up. That bounds the rate, and Ctrl+C shows at once. */
const maxWaitingLength = 32_768
const hangUpLimitMs = 2000

export interface ShellListener {
  /** The next chunk comes after the caller has called `acknowledge`. */
  onOutput(text: string): void
  onExit(): void
  /** The emulator that makes the snapshots has failed, and goes on with the next output. */
  onScreenError(error: unknown): void
}

/** The user's shell in a pseudo-terminal. A snapshot holds exactly the output that was handed on before it. */
export class Shell {
  readonly program: string
  readonly #pty: UnixPty
  readonly #input: PtyInput
  readonly #mirror: ScreenMirror
  readonly #listener: ShellListener
  #waiting = ''
  #awaitsAcknowledgement = false
  #interval: NodeJS.Timeout | undefined
  #killTimer: NodeJS.Timeout | undefined
  #hasExited = false

  constructor(grid: Grid, listener: ShellListener, environment = process.env) {
    const program = chooseShell(environment)
    this.program = program
    const env = shellEnvironment(environment, program)
    this.#listener = listener
    this.#mirror = new ScreenMirror(grid, (error) => listener.onScreenError(error))
    const options = { ...grid, name: 'xterm-256color', cwd: environment.HOME, env }
    this.#pty = spawn(...withoutOpenFiles(program), options) as UnixPty
    this.#input = new PtyInput(this.#pty)
    this.#pty.onData((text) => {
      this.#waiting += text
      this.#handOn()
      if (this.#waiting.length >= maxWaitingLength) this.#pty.pause()
    })
    this.#pty.onExit(() => {
      this.#hasExited = true
      clearTimeout(this.#killTimer)
      listener.onExit()
    })
  }

  write(text: string): void {
    this.#input.write(text)
  }

  resize(grid: Grid): void {
    this.#mirror.resize(grid)
    if (!this.#input.isClosed) this.#pty.resize(grid.cols, grid.rows)
  }

  /** Calls back between two chunks of output. */
  takeSnapshot(onTaken: (snapshot: string) => void): void {
    this.#mirror.takeSnapshot(onTaken)
  }

  acknowledge(): void {
    this.#awaitsAcknowledgement = false
    this.#handOn()
  }

  /** Ends the shell and its jobs as a closed terminal does; a shell that ignores this is killed with them. */
  hangUp(): void {
    if (this.#hasExited || this.#killTimer) return
    signalSession(this.#pty.pid, 'SIGHUP')
    this.#killTimer = setTimeout(() => signalSession(this.#pty.pid, 'SIGKILL'), hangUpLimitMs).unref()
  }

  #handOn(): void {
    if (!this.#waiting || this.#awaitsAcknowledgement || this.#interval) return
    const chunk = this.#waiting
    this.#waiting = ''
    this.#awaitsAcknowledgement = true
    this.#interval = setTimeout(() => {
      this.#interval = undefined
      this.#handOn()
    }, chunkIntervalMs)
    this.#mirror.write(chunk, () => this.#listener.onOutput(chunk))
    this.#pty.resume()
  }
}
