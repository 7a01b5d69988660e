const errorTags = ['[object Error]', '[object DOMException]']

/** Errors of another realm, such as an emulated window, fail `instanceof`. */
export const isError = (value: unknown): value is Error =>
  value instanceof Error || errorTags.includes(Object.prototype.toString.call(value))

export const messageOf = (error: unknown): string => (isError(error) ? error.message : String(error))
