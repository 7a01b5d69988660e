import type { Emits } from '@orvelle/lib-base/emitter.ts'
import type { Scope } from '@orvelle/lib-base/scope.ts'
import type { FilteredWindows } from '@orvelle/lib-surfaces/filtered-windows.ts'
import type { LocalShares, LocalSharesEvents } from '../sharing/local-shares.ts'
import { controllableWindow } from './input-targets.ts'

/** What the local user lets the other members control. */
export type ControlGrant = Pick<LocalShares, 'filteredWindows' | 'remoteControlEnabled'> & Emits<LocalSharesEvents>

/** Whether keys and clipboard work that name this window are allowed now. A shared display takes them for any. */
export function mayControl({ remoteControlEnabled, filteredWindows }: ControlGrant, wid: number): boolean {
  return remoteControlEnabled && Boolean(filteredWindows.sharedDisplay ?? controllableWindow(filteredWindows, wid))
}

/** Calls back whenever a window or display that members could control is no longer open to them. */
export function whenControlWithdrawn(scope: Scope, grant: ControlGrant, callback: () => void): void {
  const granted = () => (grant.remoteControlEnabled ? surfacesOf(grant.filteredWindows) : [])
  let before = granted()
  const compare = () => {
    const now = granted()
    const isWithdrawn = before.some((surface) => !now.includes(surface))
    before = now
    if (isWithdrawn) callback()
  }
  scope.on(grant, 'shared-windows', compare)
  scope.on(grant, 'remote-control-changed', compare)
}

function surfacesOf({ sharedDisplay, sharedWindows }: FilteredWindows): unknown[] {
  return sharedDisplay ? [sharedDisplay] : sharedWindows.filter(({ visible }) => visible).map(({ id }) => id)
}
