import type { Scope } from '@orvelle/lib-base/scope.ts'
import { TokenBucket } from '@orvelle/lib-base/token-bucket.ts'
import type { TerminalSize } from '@orvelle/lib-ipc/contracts/types/surfaces.ts'
import type { PeerMessage } from '@orvelle/lib-ipc/peer/peer-message.ts'
import { logger, logVerbose } from './logger.ts'
import type { TerminalPage } from './terminal-window.ts'

const snapshotIntervalMs = 5000
/** In characters. A link of 500 kbit/s carries this for good, and who pages through a file stays below it. */
const outputLimit = { burst: 250_000, perSecond: 50_000 }

export const initialTerminalSize: TerminalSize = { width: 800, height: 600, cols: 87, rows: 31 }

interface HostedTerminalDeps {
  uid: string
  page: TerminalPage
  broadcast(frame: PeerMessage<'PAIRSHELL_PTY_EVENT'>): void
}

/** Turns the output of a shell on this machine into numbered frames. While it isn't shared, nothing goes out or in. */
export class HostedTerminal {
  readonly uid: string
  size = initialTerminalSize
  readonly #scope: Scope
  readonly #deps: HostedTerminalDeps
  #isShared = false
  #hasDroppedOutput = false
  readonly #output = new TokenBucket(outputLimit.burst, outputLimit.perSecond)
  /** Whether the guests get no output until the next snapshot, as there was too much of it. */
  #isFlooded = false
  /** How many snapshots have gone out, and how many chunks of output since the last one. */
  #generation = 0
  #sequenceNumber = 0
  #snapshots: 'allowed' | 'resting' | 'due' = 'allowed'

  constructor(scope: Scope, deps: HostedTerminalDeps) {
    this.#scope = scope
    this.#deps = deps
    this.uid = deps.uid
    scope.add(deps.page.listen('pty-data', (data) => this.#publish(data, false, this.size)))
    scope.add(deps.page.listen('iframe-data', ({ data, size }) => this.#publish(data, true, size)))
    scope.add(deps.page.listen('window-resized', (size) => (this.size = size)))
  }

  get isShared(): boolean {
    return this.#isShared
  }

  setShared(isShared: boolean): void {
    if (isShared === this.#isShared) return
    this.#isShared = isShared
    logger.info(isShared ? 'Resuming shared terminal' : 'Pausing shared terminal', { uid: this.uid })
    // A guest's window outlasts a short pause, and the numbers don't show what it has missed.
    if (isShared && this.#hasDroppedOutput) this.#deps.page.send('get-iframe-data')
    this.#hasDroppedOutput = false
  }

  type(keystrokes: string): void {
    this.#deps.page.send('remote-user-input-received', keystrokes)
  }

  /** A snapshot goes to every member, so all requests within one interval share the next. */
  requestSnapshot(): void {
    if (this.#snapshots !== 'allowed') {
      this.#snapshots = 'due'
      return
    }
    logger.info('Sending iFrame request to PTY', { uid: this.uid })
    this.#deps.page.send('get-iframe-data')
    this.#snapshots = 'resting'
    this.#scope.after(snapshotIntervalMs, () => {
      const isDue = this.#snapshots === 'due'
      this.#snapshots = 'allowed'
      if (isDue) this.requestSnapshot()
    })
  }

  #publish(data: string, iframe: boolean, size: TerminalSize): void {
    if (!this.#isShared) {
      this.#hasDroppedOutput = true
      return
    }
    if (iframe) this.#isFlooded = false
    else if (!this.#isFlooded && !this.#output.take(data.length)) {
      this.#isFlooded = true
      this.requestSnapshot()
    }
    if (this.#isFlooded) return
    if (iframe) this.#generation++
    this.#sequenceNumber = iframe ? 0 : this.#sequenceNumber + 1
    const numbered = { uid: this.uid, generation: this.#generation, sequenceNumber: this.#sequenceNumber }
    if (iframe) logger.info('Publishing iFrame', { length: data.length, ...numbered })
    else logVerbose('Publishing PTY data', { length: data.length, ...numbered })
    this.#deps.broadcast({ event: 'PAIRSHELL_PTY_EVENT', ...numbered, data, iframe, size })
  }
}
