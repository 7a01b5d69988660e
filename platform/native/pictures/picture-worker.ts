import path from 'node:path'
import { Worker } from 'node:worker_threads'

/** Work on the desktop's pictures, on a thread of its own. The worker ends at the order "end". */
export class PictureWorker<Order extends { name: string }, Answer> {
  readonly #worker: Worker
  readonly #hasEnded: Promise<unknown>

  constructor(file: URL, workerData: unknown, onAnswer: (answer: Answer) => void) {
    const name = path.basename(file.pathname, '-worker.ts') // As the system's tools list the thread.
    // Shared memory is handed to the display as a file, which closes it; Node would close its number once more.
    this.#worker = new Worker(file, { name, workerData, trackUnmanagedFds: false, stderr: true })
    this.#worker.stderr.on('data', (text) => console.warn(String(text).trimEnd())) // For the log.
    this.#worker.on('message', onAnswer)
    this.#worker.on('error', (error) => console.error('The desktop is no longer captured or drawn on', error))
    this.#hasEnded = new Promise((resolve) => this.#worker.once('exit', resolve))
  }

  /** Takes the memory of the frame along. */
  tell(order: Order, frameMemory?: ArrayBuffer): void {
    this.#worker.postMessage(order, frameMemory ? [frameMemory] : [])
  }

  /** Resolves when nothing is left of it on the desktop. */
  async end(): Promise<void> {
    this.#worker.postMessage({ name: 'end' })
    await this.#hasEnded
  }
}
