/** Runs tasks one at a time, in the order they were added. A failing task rejects only its own promise. */
export class SerialTaskQueue {
  readonly #waiting: (() => Promise<void>)[] = []
  #isRunning = false

  add<Value>(task: () => Value | Promise<Value>): Promise<Value> {
    const { promise, resolve, reject } = Promise.withResolvers<Value>()
    this.#waiting.push(async () => {
      try {
        resolve(await task())
      } catch (error) {
        reject(error)
      }
    })
    if (!this.#isRunning) void this.#run()
    return promise
  }

  async #run(): Promise<void> {
    this.#isRunning = true
    for (let next = this.#waiting.shift(); next; next = this.#waiting.shift()) await next()
    this.#isRunning = false
  }
}
