import { localStorageClient } from '@orvelle/lib-ipc/contracts/local-storage.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import { screen } from '@orvelle/shell/electron.ts'
import { asFractionsOf, isWorthRemembering } from './session-window-bounds.ts'
import type { NewWindow } from './window-steps.ts'

const logger = rootLogger.namespace('window-controller')
const restMs = 1000

/** Saves the session window's bounds for its next opening, each time it has stopped moving or resizing. */
export function rememberedBounds({ window, options: { zoom = 1 } }: NewWindow): void {
  let timer: NodeJS.Timeout | undefined
  const remember = () => {
    const bounds = window.getBounds()
    if (!isWorthRemembering(bounds, zoom)) return
    logger.info('Persisting bounds.', { bounds, zoom })
    const display = screen.getDisplayNearestPoint(bounds).bounds
    write(JSON.stringify(asFractionsOf(display, bounds))).catch((error: unknown) =>
      logger.report('The session window will not reopen where it was', error, {}, 'warn'),
    )
  }
  const wait = () => {
    clearTimeout(timer)
    timer = setTimeout(remember, restMs)
  }
  window.on('moved', wait)
  window.on('resized', wait)
  window.once('closed', () => clearTimeout(timer))
}

const write = async (value: string) => localStorageClient().setItem('ov-sharing-window-bounds', value)
