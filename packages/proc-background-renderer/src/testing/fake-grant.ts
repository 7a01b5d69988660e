import { DelegatingEventEmitter } from '@orvelle/lib-base/emitter.ts'
import { type FilteredWindows, nothingShared } from '@orvelle/lib-surfaces/filtered-windows.ts'
import type { ControlGrant } from '../control/control-grant.ts'
import type { LocalSharesEvents } from '../sharing/local-shares.ts'

export const fakeDisplay = {
  displayId: 1,
  bounds: { x: 1000, y: 0, width: 800, height: 600 },
  workArea: { x: 1000, y: 0, width: 800, height: 560 },
  scaleFactor: 1,
  spaceId: 1,
}

/** What the local user shares and allows, as a test sets it. */
export class FakeGrant extends DelegatingEventEmitter<LocalSharesEvents> implements ControlGrant {
  filteredWindows = nothingShared
  remoteControlEnabled = true

  share(shared: Partial<FilteredWindows>): this {
    this.filteredWindows = { ...nothingShared, ...shared }
    this.emit('shared-windows', this.filteredWindows)
    return this
  }

  switchOff(): void {
    this.remoteControlEnabled = false
    this.emit('remote-control-changed', false)
  }
}
