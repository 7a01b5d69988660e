import type { SessionUser } from '@orvelle/lib-ipc/contracts/types/session.ts'
import type { localWindows } from '../sharing/local-windows.ts'
import type { LocalShares } from '../sharing/local-shares.ts'
import type { SharingDialog } from '../sharing/sharing-dialog.ts'
import type { Viewing } from '../viewing/viewing.ts'
import type { Members } from './members.ts'

interface MemberWindowsDeps {
  shares: Pick<LocalShares, 'unshareAll'>
  sharingDialog: Pick<SharingDialog, 'open'>
  localWindows: Pick<ReturnType<typeof localWindows>, 'raiseSharedWindows'>
  viewing: Pick<Viewing, 'members'>
  members: Pick<Members, 'updateUsersOfFrontend'>
}

/** Shows, hides and raises the windows that one member shares. For the local user it starts and ends shares instead. */
export const memberWindows = ({ shares, sharingDialog, localWindows, viewing, members }: MemberWindowsDeps) => ({
  async activateStream(user: SessionUser): Promise<void> {
    if (user.isLocal) return sharingDialog.open()
    viewing.members.get(user.jid)?.activateStream()
    void members.updateUsersOfFrontend()
  },

  deactivateStream(user: SessionUser): void {
    if (user.isLocal) return shares.unshareAll()
    viewing.members.get(user.jid)?.deactivateStream()
    void members.updateUsersOfFrontend()
  },

  async bringToFront(user: SessionUser, follow = false): Promise<void> {
    if (user.isLocal) await localWindows.raiseSharedWindows(user.jid)
    else await viewing.members.get(user.jid)?.bringToTop(follow)
  },
})
