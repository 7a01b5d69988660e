import type { Emits } from '@orvelle/lib-base/emitter.ts'
import type { WindowData } from '@orvelle/lib-ipc/contracts/types/surfaces.ts'
import type { FilteredWindows } from '@orvelle/lib-surfaces/filtered-windows.ts'

export type LocalSharesEvents = {
  /** Follows every new window list and every change of what is shared. */
  'shared-windows': [windows: FilteredWindows]
  'remote-control-changed': [isEnabled: boolean]
}

/** What the local user shares now, for the parts that handle other members' input and windows. */
export interface LocalShares extends Emits<LocalSharesEvents> {
  readonly filteredWindows: FilteredWindows
  /** Every window of this desktop at the last read, our own and hidden ones too. */
  readonly allLocalWindows: readonly WindowData[]
  /** Whether the other members may control what is shared. */
  readonly remoteControlEnabled: boolean
  /** Reads the window list again; a list younger than 200 ms is reused. */
  read(): Promise<FilteredWindows>
}
