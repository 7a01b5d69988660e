/** What each member tells the others of itself in both conferences. */
export interface OrvellePresence {
  photo?: string
  deviceId: string
  version: string
  colorId: number
}
