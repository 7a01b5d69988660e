import type { Scope } from '@orvelle/lib-base/scope.ts'
import type { OrvelleDisplay, SharedDisplay } from '@orvelle/lib-ipc/contracts/types/displays.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import { isEqual } from 'es-toolkit'
import { screen, screenCast } from '../clients.ts'

const logger = rootLogger.namespace('sharing')

/**
 * In a Wayland session, asks the desktop for the picture of the display. The user confirms in a dialog of the desktop, where
 * they may choose another display, or decline; then this returns nothing. The end of the scope ends the cast, and the other
 * way round.
 */
export async function castDisplay(
  scope: Scope,
  picked: OrvelleDisplay,
  displays: readonly OrvelleDisplay[],
): Promise<SharedDisplay | undefined> {
  const missingPackages = await screen.missingCastPackages()
  if (missingPackages?.length !== 0) return picked
  scope.add(() => void logger.warnIfFails('Failed to end the screen cast', screenCast.stop()))
  const cast = await screenCast.start(localStorage.getItem(keyOf(picked)) ?? undefined)
  if (!cast || scope.hasEnded) return undefined
  scope.on(screenCast, 'ended', () => scope.end())
  const { node, position, restoreToken } = cast
  const display = displays.find(({ bounds: { x, y } }) => isEqual({ x, y }, position)) ?? picked
  if (restoreToken) localStorage.setItem(keyOf(display), restoreToken)
  else localStorage.removeItem(keyOf(display))
  return { ...display, castNode: node }
}

/** Each display has its own token: it stands for the one that the user has agreed to. */
const keyOf = ({ displayId }: OrvelleDisplay) => `ov-screen-cast:${displayId}`
