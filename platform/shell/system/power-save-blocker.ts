import { ask, type XDisplay } from '../x11/x-display.ts'

let suspend = (_isOn: boolean) => {}
let lastId = 0
const running = new Set<number>()

/** Keeps the display awake while at least one blocker is running. */
export const powerSaveBlocker = {
  start(_type: 'prevent-display-sleep' | 'prevent-app-suspension'): number {
    running.add(++lastId)
    if (running.size === 1) suspend(true)
    return lastId
  },

  stop(id: number): boolean {
    const wasRunning = running.delete(id)
    if (wasRunning && running.size === 0) suspend(false)
    return wasRunning
  },
}

/** Xwayland lacks the extension; a blocker has no effect there. */
export async function connectPowerSaveBlocker({ client }: XDisplay): Promise<void> {
  const screenSaver = await ask<{ Suspend(isOn: boolean): void }>((answer) =>
    client.require('screen-saver', answer),
  ).catch(() => undefined)
  if (!screenSaver) return
  suspend = (isOn) => screenSaver.Suspend(isOn)
  if (running.size) suspend(true)
}
