import type { PartsRoom } from '@orvelle/lib-conference/joined-conference.ts'
import { BusyThreads } from '@orvelle/shell/app/busy-threads.ts'
import { runtime } from '@orvelle/shell/engine/runtime.ts'

const lookIntervalMs = 5000

/** On a full processor, cameras and shared windows give way, so that the members hear each other in time. */
export function putVoicesFirst(room: PartsRoom): void {
  room.onJoined(({ scope }) => {
    const threads = new BusyThreads()
    scope.every(lookIntervalMs, () => threads.giveWay(runtime().engine.process.pid!))
  })
}
