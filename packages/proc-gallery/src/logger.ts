import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'

export const logger = rootLogger.namespace('gallery')

/** Starts work that the caller doesn't wait for, and logs its failure. */
export function inBackground(description: string, work: () => unknown): void {
  const run = async () => work()
  run().catch((error: unknown) => logger.warn(`Failed to ${description}`, { error: String(error) }))
}
