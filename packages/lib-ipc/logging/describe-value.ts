/** Formats an error for the log: its name and message, its stack, then its other fields and its cause. */
export function describeError(error: Error): string {
  const lines = [`${error.name}: ${error.message}`, ...(error.stack ?? '').split('\n').filter(isStackLine)]
  if (Object.keys(error).length > 0) lines.push(`fields: ${JSON.stringify(error)}`)
  if (error.cause !== undefined) lines.push(`caused by ${describeValue(error.cause)}`)
  return lines.join('\n')
}

const isStackLine = (line: string) => /^\s+at /.test(line)

/** Formats an argument of a console call. */
export function describeValue(value: unknown): string {
  if (typeof value === 'string') return value
  return value instanceof Error ? describeError(value) : String(JSON.stringify(value))
}
