import type { rootLogger } from './logger.ts'

/** Returns a function that starts work which its caller doesn't wait for, and logs the work's failure. */
export const backgroundRunner =
  (logger: Pick<typeof rootLogger, 'warn'>) =>
  (description: string, work: () => unknown): void => {
    const run = async () => work()
    run().catch((error: unknown) => logger.warn(`Failed to ${description}`, { error: String(error) }))
  }
