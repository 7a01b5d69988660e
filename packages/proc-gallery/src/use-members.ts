import { BackendEvent } from '@orvelle/lib-conference/backend/backend-event.ts'
import { shallowRef } from 'vue'
import type { AVBackendHost } from './conference/av-backend-host.ts'

export interface Member {
  id: string
  name: string
  photo: string
  isLocal: boolean
  isMicrophoneOn: boolean
  isSpeaking: boolean
  /** Only while the camera is on. */
  camera: MediaStream | null
  sound: MediaStream | null
}

/** Everybody in the conference, the user first, for as long as the window lives. */
export function useMembers(backend: AVBackendHost) {
  const members = shallowRef<Member[]>([])
  const speaking = new Set<string>()

  async function refresh() {
    await undefined // Who leaves is still listed while the end of the tracks is told.
    const participants = await backend.getCurrentParticipants()
    members.value = participants.map(({ participantId: id, name, photo, isLocal }) => {
      const video = backend.getMediaStream(id, 'video')
      const audio = backend.getMediaStream(id, 'audio')
      return {
        id,
        name,
        photo,
        isLocal,
        isMicrophoneOn: audio.enabled ?? false,
        isSpeaking: speaking.has(id),
        camera: video.enabled ? video.stream : null,
        sound: isLocal ? null : audio.stream,
      }
    })
  }

  for (const event of [
    BackendEvent.CONFERENCE_SETUP_COMPLETE,
    BackendEvent.AUDIO_STREAM,
    BackendEvent.VIDEO_STREAM,
    BackendEvent.AUDIO_MUTE_CHANGED,
    BackendEvent.VIDEO_MUTE_CHANGED,
    BackendEvent.MICROPHONE_CHANGE,
  ]) {
    backend.on(event, () => void refresh())
  }
  backend.on(BackendEvent.AUDIO_VOLUME_CHANGED, ({ avJid, audioLevel }) => {
    if (audioLevel > 0) speaking.add(avJid)
    else speaking.delete(avJid)
    void refresh()
  })
  return members
}
