import type { Drawing, DrawingPointUpdate } from '../contracts/types/drawings.ts'
import type { Bounds, Point } from '../contracts/types/geometry.ts'
import type { TerminalSize, WindowData } from '../contracts/types/surfaces.ts'

/** Kinds of the messages between members, as they travel. */
export const DataChannelEvent = {
  WINDOW_MOUSE_MOVE_EVENT: 'WINDOW_MOUSE_MOVE_EVENT',
  MOUSE_DOWN_EVENT: 'MOUSE_DOWN_EVENT',
  MOUSE_UP_EVENT: 'MOUSE_UP_EVENT',
  MOUSE_OUT_EVENT: 'MOUSE_OUT_EVENT',
  MOUSE_MOVE_EVENT: 'MOUSE_MOVE_EVENT',
  MOUSE_WHEEL_EVENT: 'MOUSE_WHEEL_EVENT',
  NEW_DRAWING: 'NEW_DRAWING',
  EXTEND_DRAWING: 'EXTEND_DRAWING',
  KEY_PRESS_EVENT: 'KEY_PRESS_EVENT',
  PASTE_TEXT_EVENT: 'PASTE_TEXT_EVENT',
  COPY_TEXT_REQUEST_EVENT: 'COPY_TEXT_REQUEST_EVENT',
  COPY_TEXT_RESPONSE_EVENT: 'COPY_TEXT_RESPONSE_EVENT',
  PAIRSHELL_IFRAME_REQUEST_EVENT: 'PAIRSHELL_IFRAME_EVENT',
  PAIRSHELL_WINDOW_EVENT: 'PAIRSHELL_WINDOW_EVENT',
  PAIRSHELL_PTY_EVENT: 'PAIRSHELL_PTY_EVENT',
  PAIRSHELL_USER_INPUT_EVENT: 'PAIRSHELL_USER_INPUT_EVENT',
  WINDOW_BOUNDS_EVENT: 'WINDOW_BOUNDS_EVENT',
  WINDOW_FOCUS_EVENT: 'WINDOW_FOCUS_EVENT',
  STREAM_PUBLISH_FAILED: 'STREAM_PUBLISH_FAILED',
  DATA_CHANNEL_DESCRIPTION_EVENT: 'DATA_CHANNEL_DESCRIPTION_EVENT',
  DATA_CHANNEL_CANDIDATE_EVENT: 'DATA_CHANNEL_CANDIATE_EVENT',
  PING: 'PING',
  REQUEST_FOLLOW: 'REQUEST_FOLLOW',
  FILE_TRANSFER_METADATA: 'FILE_TRANSFER_METADATA',
  FILE_TRANSFER_CHUNK: 'FILE_TRANSFER_CHUNK',
  FILE_TRANSFER_COMPLETE: 'FILE_TRANSFER_COMPLETE',
} as const
export type DataChannelEvent = (typeof DataChannelEvent)[keyof typeof DataChannelEvent]

interface MouseButton {
  wid: number
  clicks: number
  targetCoords: Point
  /** 1 left, 2 middle, 3 right. */
  button: number
}

interface File {
  fileId: string
  fileName: string
  fileSize: number
  fileType: string
  totalChunks: number
  senderId: string
  senderName: string
  messageId: string
}

/** What each kind carries. Pointer positions are fractions of the surface; `wid` is the sharer's window id. */
interface Payloads {
  WINDOW_MOUSE_MOVE_EVENT: {
    /** The sharer's endpoint id in the capture conference. */
    targetJid: string
    /** For each sample the window under the pointer. */
    wids: number[]
    targetCoords: Point[]
    button: number
    mouseDown: boolean
  }
  MOUSE_DOWN_EVENT: MouseButton
  MOUSE_UP_EVENT: MouseButton
  MOUSE_OUT_EVENT: { wid: number }
  /** Positions and the canonical ids of their surfaces, in pairs. */
  MOUSE_MOVE_EVENT: { targetCoords: Point[]; targetIds: string[] }
  MOUSE_WHEEL_EVENT: { wid: number; targetCoords: Point; deltas: Point }
  NEW_DRAWING: { drawing: Drawing }
  EXTEND_DRAWING: { update: DrawingPointUpdate }
  KEY_PRESS_EVENT: {
    wid: number
    key: string
    code: string
    flags: number
    keyDown: boolean
    /** The key without Alt, of a macOS viewer that holds Alt. */
    unAlteredKey?: string
    isComposed?: boolean
  }
  PASTE_TEXT_EVENT: { text: string; wid: number; last?: true }
  COPY_TEXT_REQUEST_EVENT: { cut: boolean; wid: number }
  COPY_TEXT_RESPONSE_EVENT: { text: string; id: number; last?: true }
  PAIRSHELL_IFRAME_REQUEST_EVENT: { uid: string }
  PAIRSHELL_WINDOW_EVENT: { terminals: { uid: string; size: TerminalSize }[]; remoteControlEnabled: true }
  PAIRSHELL_PTY_EVENT: {
    uid: string
    data: string
    /** A snapshot of the whole screen. */
    iframe: boolean
    size: TerminalSize
    generation: number
    sequenceNumber: number
  }
  PAIRSHELL_USER_INPUT_EVENT: { uid: string; data: string }
  WINDOW_BOUNDS_EVENT: {
    remoteControlEnabled: boolean
    positions: WindowData[]
    locked: boolean
    bounds: Bounds
    sharedDisplay?: WindowData
    sourceMetaData: { platform: 'windows' | 'macos' | 'unknown' }
  }
  WINDOW_FOCUS_EVENT: Point & { wid: number }
  STREAM_PUBLISH_FAILED: unknown
  DATA_CHANNEL_DESCRIPTION_EVENT: { sdp: string; type: 'offer' | 'answer' }
  /** The candidate as JSON text. */
  DATA_CHANNEL_CANDIDATE_EVENT: { candidate: string }
  /** `date1` is the asker's clock, `date2`, in the echo only, the answerer's. */
  PING: { id: number; data?: string; date1: number; date2?: number }
  REQUEST_FOLLOW: unknown
  FILE_TRANSFER_METADATA: File & { chunkSize: number }
  /** The data as base64. */
  FILE_TRANSFER_CHUNK: File & { chunkIndex: number; chunkData: string; isLastChunk: boolean }
  FILE_TRANSFER_COMPLETE: { fileId: string; success: boolean; error?: string }
}

type Kinds = typeof DataChannelEvent

/** A message from one member's application to another's; `PeerMessage<'PING'>` is one kind. */
export type PeerMessage<Kind extends keyof Kinds = keyof Kinds> = {
  [Name in Kind]: { event: Kinds[Name] } & Payloads[Name]
}[Kind]

export interface PeerMessageEnvelope {
  /** The receiver's endpoint id; empty for everybody. */
  to: string
  from: string
  msgPayload: PeerMessage
  /** The sender's clock in milliseconds. */
  timestamp: number
}
