/** Whether the chat page must change rooms. Two rooms can share a name, so their ids count too. */
export function isOtherRoom(shown: Record<string, string>, requested: Record<string, string>): boolean {
  const roomName = (query: Record<string, string>) => query.room ?? query.roomName
  return differ(roomName(shown), roomName(requested)) || differ(shown.orvelleId, requested.orvelleId)
}

const differ = (one: string | undefined, other: string | undefined) => !!one && !!other && one !== other
