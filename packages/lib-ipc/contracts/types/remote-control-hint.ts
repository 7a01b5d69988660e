import type { Bounds } from './bounds.ts'

/** What the hint over a pair window shows. */
export interface RemoteControlHint {
  /** The pair window's native id, 0 for none. */
  id: number
  mediaSourceId?: string
  remoteControlEnabled?: boolean
  bounds: Bounds | null
  visible: boolean
  /** Milliseconds until it hides. */
  timeout: number | null
}
