import type { OrvelleDisplay } from '@orvelle/lib-ipc/contracts/types/displays.ts'
import { screen } from '../clients.ts'
import { displayIdKey } from './screen-bounds.ts'

/** Returns the display that the command line names, else that of the last run, else the primary one. */
export async function startingDisplay(index: number): Promise<OrvelleDisplay> {
  const displays = await screen.getAllDisplays()
  const savedId = Number.parseInt(localStorage.getItem(displayIdKey) ?? '', 10)
  return (
    displays[index] ?? displays.find(({ displayId }) => displayId === savedId) ?? (await screen.getPrimaryDisplay())
  )
}
