import { type Client, createProxy } from '../rpc/create-proxy.ts'
import { defineService } from '../rpc/service-descriptor.ts'
import type { Bounds } from './types/geometry.ts'
import type { ChatMessage, FileTransferChunk, FileTransferMetadata } from './types/chat.ts'
import type { ConferenceKind, ConferenceOpenParams, ConferenceParticipant } from './types/conference.ts'
import type { OrvelleDisplay } from './types/displays.ts'
import type { PeerMessage } from '../peer/peer-message.ts'
import type { SessionUser } from './types/session.ts'
import type { WindowShareRequest } from './types/sharing.ts'

/** The capture conference: shared windows, chat and files. Participants are identified by their endpoint ids. */
export interface JitsiBackend {
  /** Draws a member's video into a pair window as soon as the track is available. */
  attachStreamToWindow(
    jid: string,
    remoteWid: number,
    windowId: number,
    colorId: number,
    containingBounds: Bounds,
    remoteFrameBounds: Bounds,
  ): Promise<void>
  /** The local participant comes first. */
  getCurrentParticipants(): Promise<ConferenceParticipant[]>
  isAudioOn(participantId: string): Promise<boolean>
  muteAudio(): Promise<void>
  getShard(): Promise<string>
  open(orvelleId: string, display: OrvelleDisplay, params: ConferenceOpenParams): Promise<void>
  setUserName(name: string): Promise<void>
  unmuteAudio(): Promise<void>
  send(message: PeerMessage, user: SessionUser): Promise<void>
  broadcast(message: PeerMessage): Promise<void>
  kick(participantId: string): Promise<void>
  leave(): Promise<void>
  /** Returns whether the message was sent; so do the edit and the deletion. */
  sendChatMessage(message: ChatMessage): Promise<boolean>
  sendChatMessageEdit(message: ChatMessage): Promise<boolean>
  sendChatMessageDelete(messageId: string): Promise<boolean>
  shareWindows(request: WindowShareRequest): Promise<void>
  shareDisplay(display: OrvelleDisplay, colorId: number, showBorder: boolean): Promise<void>
  unshareDisplay(): Promise<void>
  pauseWindow(windowId: number): Promise<void>
  unpauseWindow(windowId: number): Promise<void>
  inConference(): Promise<boolean>
  /** Sends the samples on the given IPC channel. Returns false if there is no conference. */
  subscribeToLocalStats(kind: ConferenceKind, channel: string, webContentsId: number): Promise<boolean>
  subscribeToRemoteStats(kind: ConferenceKind, channel: string, webContentsId: number): Promise<boolean>
  unsubscribeFromStats(kind: ConferenceKind, channel: string, webContentsId: number): Promise<void>
  /** Switches the capture to the given display. */
  changeCapturerConfiguration(display: OrvelleDisplay): Promise<void>
  hasDesktopTrack(participantId: string): Promise<boolean>
  selectTrackForUser(participantId: string): Promise<void>
  selectTrack(sourceName: string): Promise<void>
  startTranscription(): Promise<void>
  isFileTransferAvailable(): Promise<boolean>
  /** Sends to one participant, or to all if `to` is empty. */
  sendFileTransferMetadata(to: string, metadata: FileTransferMetadata): Promise<void>
  sendFileTransferData(to: string, data: Uint8Array, chunk: FileTransferChunk): Promise<void>
  sendFileTransferComplete(to: string, transferId: string, success: boolean): Promise<void>
}

export const jitsiBackend = defineService<JitsiBackend>('jitsiBackend', {
  attachStreamToWindow: 'function',
  getCurrentParticipants: 'function',
  isAudioOn: 'function',
  muteAudio: 'function',
  getShard: 'function',
  open: 'function',
  setUserName: 'function',
  unmuteAudio: 'function',
  send: 'function',
  broadcast: 'function',
  kick: 'function',
  leave: 'function',
  sendChatMessage: 'function',
  sendChatMessageEdit: 'function',
  sendChatMessageDelete: 'function',
  shareWindows: 'function',
  shareDisplay: 'function',
  unshareDisplay: 'function',
  pauseWindow: 'function',
  unpauseWindow: 'function',
  inConference: 'function',
  subscribeToLocalStats: 'function',
  subscribeToRemoteStats: 'function',
  unsubscribeFromStats: 'function',
  changeCapturerConfiguration: 'function',
  hasDesktopTrack: 'function',
  selectTrackForUser: 'function',
  selectTrack: 'function',
  startTranscription: 'function',
  isFileTransferAvailable: 'function',
  sendFileTransferMetadata: 'function',
  sendFileTransferData: 'function',
  sendFileTransferComplete: 'function',
})

export const jitsiBackendClient = (): Client<JitsiBackend> =>
  createProxy(jitsiBackend, { timeoutMs: 30_000, unlimited: ['open'] })
