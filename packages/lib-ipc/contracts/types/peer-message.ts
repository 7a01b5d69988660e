import type { Bounds } from './bounds.ts'
import type { DataChannelEvent } from './data-channel-event.ts'
import type { Drawing } from './drawing.ts'
import type { DrawingPointUpdate } from './drawing-point-update.ts'
import type { Point } from './point.ts'
import type { TerminalSize } from './terminal-size.ts'
import type { WindowData } from './window-data.ts'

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
