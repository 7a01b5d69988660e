import type { DesktopInput } from '@orvelle/native/input/desktop-input.ts'
import type { CastInput } from '@orvelle/native/screen-cast/cast-input.ts'
import { expect, test } from 'vitest'
import { InputSwitch } from './input-switch.ts'

test("a click reaches what it is for, and nothing when the members' picture of that has ended", async () => {
  const clicked: string[] = []
  const pressOn = (name: string) => ({ pressButton: async () => void clicked.push(name) })
  const members = new InputSwitch(pressOn('X11') as unknown as DesktopInput)
  const click = async () => {
    const places = { window: { window: 1 }, 'first cast': { castNode: 40 }, 'second cast': { castNode: 41 } }
    for (const [name, place] of Object.entries(places)) {
      clicked.push(`${name}:`)
      await members.pressButton('bob', { x: 1, y: 1, ...place }, 1)
    }
    return clicked.splice(0).join(' ')
  }
  members.cast = { node: 41, ...pressOn('desktop') } as unknown as CastInput
  expect(await click()).toBe('window: X11 first cast: second cast: desktop')
  members.cast = undefined
  expect(await click()).toBe('window: X11 first cast: second cast:')
})
