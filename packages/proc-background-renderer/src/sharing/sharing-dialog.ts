import type { Scope } from '@orvelle/lib-base/scope.ts'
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
  session(): { localUser: SessionUser; scope: Scope } | undefined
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

  /** A session that ends meanwhile takes the dialog along. */
  async open(): Promise<void> {
    if (this.current) return
    const session = this.#deps.session()
    await this.#deps.dialogs.open(kind)
    await (session?.scope.hasEnded === false ? this.refresh() : this.close())
  }

  async refresh(): Promise<void> {
    if (!this.current) return
    const { wcId } = this.current.ids
    const { shareableWindows } = await this.#deps.shares.read()
    const update: WindowSharingDialogUpdate = {
      localUserProfile: this.#deps.session()?.localUser ?? null,
      windowBounds: shareableWindows.filter(({ w, h }) => w > smallestSide && h > smallestSide),
    }
    await windows.sendToWebContents(wcId, 'update', update)
  }

  /** Leaves any other dialog open. */
  async close(): Promise<void> {
    if (this.current) await this.#deps.dialogs.closeDialog()
  }
}
