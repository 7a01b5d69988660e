import type { Scope } from '@orvelle/lib-base/scope.ts'
import { parsePeerEnvelope } from '@orvelle/lib-ipc/peer/peer-message.ts'
import { errorTrackingKey } from '@orvelle/lib-ipc/logging/log-record.ts'
import { routeChatMessage } from '../chat/route-chat-message.ts'
import { listen } from '../library/listen.ts'
import type { Conference } from './conference.ts'

/** Handles the library's events for a joined conference, except those that end it. */
export function listenToConference(conference: Conference, scope: Scope): void {
  const { devices, jitsiConference, logger, transcription } = conference

  listen(scope, jitsiConference, 'conference.endpoint_message_received', (sender, message) => {
    if ((message as { event?: unknown } | null)?.event === 'SPEECH') return logTranscript(message as Speech)
    const envelope = parsePeerEnvelope(message, sender.getId())
    if (envelope) conference.notifyMain((main) => main.receiveFromDataChannel(envelope))
  })
  listen(scope, jitsiConference, 'conference.messageReceived', (senderId, text, deliveryStamp, _nickname, ...rest) => {
    const [isGuest, messageId] = rest
    const senderName = jitsiConference.getParticipantById(senderId)?.getDisplayName()
    const record = routeChatMessage({ senderId, senderName, text, deliveryStamp, isGuest, messageId }, conference.id())
    conference.notifyMain((main) => main.receiveChatMessage(record))
  })
  listen(scope, jitsiConference, 'conference.error', (reason) => {
    logger.warn(`The server has refused a chat message: ${reason}`)
  })

  listen(scope, jitsiConference, 'conference.dominantSpeaker', (endpointId) => {
    if (endpointId) conference.emit('dominant-speaker-changed', endpointId)
  })
  listen(scope, jitsiConference, 'conference.transcriptionStatusChanged', () => {
    const isOn = transcription.isTranscriptionEnabled()
    logger.info('Transcription status changed', { isOn })
    conference.emit('transcription-status-changed', isOn)
  })

  listen(scope, jitsiConference, 'conference.no_audio_input', () => {
    logger.warn("No audio input detected. Attempting to fall back to the user's default device.")
    void devices.fallback.replaceMicrophone('no audio input')
  })
  listen(scope, jitsiConference, 'conference.audio_input_state_changed', (hasAudioInput) => {
    if (hasAudioInput) return
    logger.warn("Input state changed. The user no longer has audio input. Falling back to user's default device.")
    void devices.fallback.replaceMicrophone('audio input changed')
  })

  listen(scope, jitsiConference, 'conference.server_region_changed', (serverRegion) => {
    logger.info('Server region changed', { serverRegion })
  })
  listen(scope, jitsiConference, 'conference.p2pStatus', (_conference, p2p) => {
    logger.info('Peer-to-peer status updated', { p2p })
  })
  listen(scope, jitsiConference, 'conference.dataChannelError', ({ message }) => {
    logger.error(`Data channel error: ${message}`, { [errorTrackingKey]: true })
  })
  listen(scope, jitsiConference, 'conference.dataChannelClosed', () => {
    // The server closes the channel of a participant who is alone.
    if (jitsiConference.getParticipantCount() === 1) {
      logger.error(
        'Data channel closed. Skipping fail handler because we are the last participant, or in the joining state.',
      )
    } else logger.error('Data channel closed suddenly.', { [errorTrackingKey]: true })
  })
}

/** Sent by the transcriber. */
interface Speech {
  is_interim?: boolean
  language?: string
  participant?: { identity_id?: string; id?: string }
}

/** Logs are uploaded, so they must contain neither names nor spoken words. */
function logTranscript({ is_interim: isInterim, language: lang, participant }: Speech): void {
  if (isInterim) return
  console.info('Transcription result', { isInterim, lang, uid: participant?.identity_id, endpointId: participant?.id })
}
