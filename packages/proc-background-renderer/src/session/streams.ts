import type { SessionUser } from '@orvelle/lib-ipc/contracts/types/session.ts'
import type { localWindows } from '../sharing/local-windows.ts'
import type { ShareSelection } from '../sharing/share-selection.ts'
import type { SharingDialog } from '../sharing/sharing-dialog.ts'

interface StreamsDeps {
  shares: Pick<ShareSelection, 'unshareAll'>
  dialog: Pick<SharingDialog, 'open'>
  windows: Pick<ReturnType<typeof localWindows>, 'raiseSharedWindows'>
}

/** What the session window asks about one member's windows. */
export const streams = ({ shares, dialog, windows }: StreamsDeps) => ({
  async activateStream(user: SessionUser): Promise<void> {
    if (user.isLocal) await dialog.open()
  },

  deactivateStream(user: SessionUser): void {
    if (user.isLocal) shares.unshareAll()
  },

  async bringToFront(user: SessionUser): Promise<void> {
    if (user.isLocal) await windows.raiseSharedWindows(user.jid)
  },
})
