import { setTimeout as sleep } from 'node:timers/promises'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import { app, dialog } from '@orvelle/shell/electron.ts'
import { EngineError } from '@orvelle/shell/engine/engine-error.ts'
import { isQuitting } from './is-quitting.ts'

const logger = rootLogger.namespace('starter')

/** Tells the user that the application can't run, and exits once they have dismissed the message. */
export async function endAfterStartFailure(error: unknown): Promise<void> {
  if (isQuitting()) return
  logger.report('Orvelle failed to start', error)
  const advice = error instanceof EngineError ? error.message : 'Please try re-installing Orvelle or contact support.'
  await dialog.showErrorBox('Error', `The application has failed to start. ${advice}`)
  logger.info('The app will exit in 5 seconds...')
  await sleep(5000)
  app.exit(1)
}
