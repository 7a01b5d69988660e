import type { WindowMode } from './window-mode.ts'

/** A window that another member shares, and the local window that shows it. */
export interface RemoteWindowInfo {
  localWid: number
  remoteWid: number
  /** The sharer's endpoint id in the capture conference. */
  jid: string
  colorId: number
  userName: string
  remoteControlEnabled: boolean
  browserUrl?: string
  mode: WindowMode
}
