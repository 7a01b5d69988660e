import { DelegatingEventEmitter, type EventsOf } from '@orvelle/lib-base/emitter.ts'
import type { PowermonitorService as Contract } from '@orvelle/lib-ipc/contracts/powermonitor-service.ts'
import type { Hosted } from '@orvelle/lib-ipc/rpc/register-proxy.ts'
import { powerMonitor } from '@orvelle/shell/electron.ts'

const events = ['resume', 'suspend', 'lock-screen', 'unlock-screen'] as const

/** Tells the pages when the machine sleeps and wakes, and when its screen is locked. */
export class PowerMonitorService extends DelegatingEventEmitter<EventsOf<Contract>> implements Hosted<Contract> {
  readonly #source: NodeJS.EventEmitter = powerMonitor
  readonly #forwards = events.map((event) => [event, () => this.emit(event)] as const)

  start(): this {
    this.stop()
    for (const [event, forward] of this.#forwards) this.#source.on(event, forward)
    return this
  }

  stop(): void {
    for (const [event, forward] of this.#forwards) this.#source.off(event, forward)
  }
}
