export const consoleMethods = ['log', 'debug', 'info', 'warn', 'error'] as const
export type ConsoleMethod = (typeof consoleMethods)[number]
export type Display = Record<ConsoleMethod, (...args: unknown[]) => void>

/** Takes the console's methods as they are now, so that what the client prints is never forwarded as a console call. */
export function takeConsole(...prefix: string[]): Display {
  const take = (method: ConsoleMethod) => console[method].bind(console, ...prefix)
  return { log: take('log'), debug: take('debug'), info: take('info'), warn: take('warn'), error: take('error') }
}
