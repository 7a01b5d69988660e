import type { Display } from './display.ts'
import type { Stop } from './observable.ts'

/** Keeps the client's own exceptions away from the page, and owns the client's timers and listeners. */
export class Monitor {
  isDebugging = false
  onError: ((error: unknown) => void) | undefined
  readonly #display: Display
  readonly #running = new AbortController()

  constructor(display: Display) {
    this.#display = display
  }

  runGuarded<Result>(run: () => Result): Result | undefined {
    try {
      return run()
    } catch (error) {
      this.reportMonitorError(error)
      return undefined
    }
  }

  guard<Args extends unknown[], Result>(run: (...args: Args) => Result): (...args: Args) => Result | undefined {
    return (...args) => this.runGuarded(() => run(...args))
  }

  readonly reportMonitorError = (error: unknown): void => {
    this.#show(error)
    try {
      this.onError?.(error)
    } catch (callbackError) {
      this.#show(callbackError)
    }
  }

  after(delayMs: number, run: () => void): Stop {
    const timer = setTimeout(this.#whileRunning(run), delayMs)
    return () => clearTimeout(timer)
  }

  every(intervalMs: number, run: () => void): void {
    const timer = setInterval(this.guard(run), intervalMs)
    this.onStop(() => clearInterval(timer))
  }

  listen<Heard extends Event>(target: EventTarget, type: string, listener: (event: Heard) => void): Stop {
    const guarded = this.guard((event: Event) => listener(event as Heard))
    const stop = () => target.removeEventListener(type, guarded, { capture: true })
    target.addEventListener(type, guarded, { capture: true, passive: true })
    this.onStop(stop)
    return stop
  }

  onStop(stop: Stop): void {
    this.#running.signal.addEventListener('abort', stop)
  }

  stop(): void {
    this.#running.abort()
  }

  #whileRunning(run: () => void): () => void {
    return () => this.#running.signal.aborted || this.runGuarded(run)
  }

  #show(error: unknown): void {
    if (this.isDebugging) this.#display.error('[MONITOR]', error)
  }
}
