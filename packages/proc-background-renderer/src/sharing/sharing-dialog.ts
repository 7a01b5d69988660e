import type { SessionUser } from '@orvelle/lib-ipc/contracts/types/session.ts'
import type { WindowSharingDialogUpdate } from '@orvelle/lib-ipc/contracts/types/sharing.ts'
import { windows } from '../clients.ts'
import type { Dialog, Dialogs } from '../frontend/dialogs.ts'
import type { LocalShares } from './local-shares.ts'

const kind = 'window-sharing-dialog'
const smallestSide = 40

interface SharingDialogDeps {
  dialogs: Pick<Dialogs, 'open' | 'find' | 'closeDialog'>
  shares: Pick<LocalShares, 'read'>
  localUser(): SessionUser | undefined
}

/** The dialog in which the user picks what to share. */
export class SharingDialog {
  readonly #deps: SharingDialogDeps

  constructor(deps: SharingDialogDeps) {
    this.#deps = deps
  }

  get current(): Dialog | undefined {
    return this.#deps.dialogs.find(kind)
  }

  async open(): Promise<void> {
    if (this.current) return
    await this.#deps.dialogs.open(kind)
    await this.refresh()
  }

  async refresh(): Promise<void> {
    if (!this.current) return
    const { wcId } = this.current.ids
    const { shareableWindows } = await this.#deps.shares.read()
    const update: WindowSharingDialogUpdate = {
      localUserProfile: this.#deps.localUser() ?? null,
      windowBounds: shareableWindows.filter(({ w, h }) => w > smallestSide && h > smallestSide),
    }
    await windows.sendToWebContents(wcId, 'update', update)
  }

  /** Leaves any other dialog open. */
  async close(): Promise<void> {
    if (this.current) await this.#deps.dialogs.closeDialog()
  }
}
