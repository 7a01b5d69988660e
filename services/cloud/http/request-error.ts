const httpStatusOf = {
  INVALID_ARGUMENT: 400,
  FAILED_PRECONDITION: 400,
  UNAUTHENTICATED: 401,
  PERMISSION_DENIED: 403,
  NOT_FOUND: 404,
  ALREADY_EXISTS: 409,
  UNIMPLEMENTED: 501,
  INTERNAL: 500,
} as const

/** An error that is reported to the caller. The SDK derives its error codes from `status` or `message`. */
export class RequestError extends Error {
  override readonly name = 'RequestError'
  readonly status: keyof typeof httpStatusOf

  constructor(status: keyof typeof httpStatusOf, message: string) {
    super(message)
    this.status = status
  }

  get httpStatus(): number {
    return httpStatusOf[this.status]
  }

  /** The message without the code that may stand in front of it for the SDK. */
  get plainMessage(): string {
    return this.message.replace(/^[A-Z_]+ : /, '')
  }

  /** The error format of Google's APIs. */
  toJSON() {
    return { error: { code: this.httpStatus, message: this.message, status: this.status } }
  }
}

export const refusal = (path: string) =>
  new RequestError('PERMISSION_DENIED', `This request for ${path} is not allowed`)

/** Converts an error for the caller. Unexpected errors are logged and their details withheld. */
export function toRequestError(error: unknown): RequestError {
  if (error instanceof RequestError) return error
  if (error instanceof URIError) return new RequestError('INVALID_ARGUMENT', error.message)
  console.error('Request failed:', error)
  return new RequestError('INTERNAL', 'The local cloud failed; its log says why.')
}
