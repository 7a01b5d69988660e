/** Why a window closed: "clean-exit" and 0 for a normal close, otherwise how its renderer process exited. */
export interface CloseResult {
  reason: string
  exitCode: number
}

/** The window or its page process ended before the page was ready for commands. */
export class WindowClosedError extends Error {
  override readonly name = 'WindowClosedError'
  readonly reason: string
  readonly exitCode: number

  constructor({ reason, exitCode }: CloseResult) {
    super('Browser window was closed unexpectedly.')
    this.reason = reason
    this.exitCode = exitCode
  }
}
