import type { SessionUser } from '@orvelle/lib-ipc/contracts/types/session.ts'
import type { Peers } from '../peers/peers.ts'
import type { localWindows } from '../sharing/local-windows.ts'
import type { ShareSelection } from '../sharing/share-selection.ts'
import type { SharingDialog } from '../sharing/sharing-dialog.ts'
import type { Members } from './members.ts'

interface StreamsDeps {
  shares: Pick<ShareSelection, 'unshareAll'>
  dialog: Pick<SharingDialog, 'open'>
  windows: Pick<ReturnType<typeof localWindows>, 'raiseSharedWindows'>
  peers: Pick<Peers, 'get'>
  members: Pick<Members, 'updateUsersOfFrontend'>
}

/** What the session window asks about one member's windows. */
export const streams = ({ shares, dialog, windows, peers, members }: StreamsDeps) => ({
  async activateStream(user: SessionUser): Promise<void> {
    if (user.isLocal) return dialog.open()
    peers.get(user.jid)?.surfaces.activateStream()
    void members.updateUsersOfFrontend()
  },

  deactivateStream(user: SessionUser): void {
    if (user.isLocal) return shares.unshareAll()
    peers.get(user.jid)?.surfaces.deactivateStream()
    void members.updateUsersOfFrontend()
  },

  async bringToFront(user: SessionUser, follow = false): Promise<void> {
    if (user.isLocal) await windows.raiseSharedWindows(user.jid)
    else await peers.get(user.jid)?.surfaces.bringToTop(follow)
  },
})
