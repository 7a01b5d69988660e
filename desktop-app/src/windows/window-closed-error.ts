/** Why a window has gone: "clean-exit" and 0 when it was closed, else what became of its page process. */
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
