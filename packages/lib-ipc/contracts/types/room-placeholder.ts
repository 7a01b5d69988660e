/** Stands in the room list while the cloud works on a room. */
export interface RoomPlaceholder {
  isPlaceholder: true
  createdAt: string
  name: string
  /** A room id, an invite id, or the name of a room that is being created. */
  id: string
  state: 'created' | 'deleted' | 'invited' | 'invited-to-slack'
}
