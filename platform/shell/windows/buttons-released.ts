import { setTimeout as sleep } from 'node:timers/promises'
import { ask, type XDisplay } from '../x11/x-display.ts'

const lookMs = 50
const anyMouseButton = 0x1f00

/** Resolves once the user holds no mouse button. */
export async function buttonsReleased({ client, root }: XDisplay): Promise<void> {
  const look = () => ask<{ keyMask: number }>((answer) => client.QueryPointer(root, answer))
  while ((await look()).keyMask & anyMouseButton) await sleep(lookMs)
}
