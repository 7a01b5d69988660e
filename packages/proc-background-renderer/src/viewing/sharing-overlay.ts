import { pollUntil } from '@orvelle/lib-base/poll-until.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import { creation } from '../clients.ts'
import type { Surface } from './surface.ts'

const logger = rootLogger.namespace('remote-window-controller')
const openWaitMs = 5000
const fallbackBounds = { x: 0, y: 0, width: 200, height: 400 }

/** Lays the instructions for new users over a pair window. The main process closes them after a few seconds. */
export async function showSharingOverlay(surface: Surface, userName: string, zoom: number): Promise<void> {
  logger.info('Showing sharing onboarding overlay', { wid: surface.remoteWindowId, jid: surface.sharer.jid })
  await pollUntil(() => surface.window ?? surface.scope.hasEnded, openWaitMs).catch(() =>
    logger.warn('The pair window did not open in time for its overlay'),
  )
  if (surface.scope.hasEnded) return
  await surface.window?.raise()
  const bounds = surface.bounds ?? fallbackBounds
  await creation.createWindow('sharing-overlay', { bounds, zoom, queryParams: { userName } })
}
