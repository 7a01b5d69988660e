export interface ConferenceParticipant {
  /** The full room address; of the local participant the endpoint id. */
  id: string
  name: string
  isLocal: boolean
  colorId: number
  /** There is an audio track and it is not muted. */
  audio: boolean
  /** Of the local participant only. */
  connectionStatus?: string
  role: string
  photo: string
  /** The endpoint id. */
  participantId: string
  deviceId: string
  version: string
}
