import { expect, onTestFinished, test, vi } from 'vitest'
import { startVirtualDisplay } from '../virtual-display.ts'
import { ask, XDisplay } from '../x11/x-display.ts'
import { NativeImage } from './native-image.ts'
import { TrayArea } from './tray-area.ts'
import type { IconPress } from './tray-icon.ts'

const yellow = new NativeImage({ width: 1, height: 1, pixels: Uint8Array.from([255, 200, 0, 255]) })

/** A panel that takes tray icons into a blue bar at this height. */
async function startPanel(display: string, y: number): Promise<XDisplay> {
  const x = await XDisplay.open(display)
  const { client, root } = x
  const atom = (name: string) => ask<number>((answer) => client.InternAtom(false, name, answer))
  const [selection, opcode] = [await atom('_NET_SYSTEM_TRAY_S0'), await atom('_NET_SYSTEM_TRAY_OPCODE')]
  const bar = client.AllocID()
  client.CreateWindow(bar, root, 100, y, 200, 30, 0, 0, 0, 0, { backgroundPixel: 0x0000ff, overrideRedirect: 1 })
  client.MapWindow(bar)
  client.on('event', ({ name, message_type: type, data }) => {
    if (name !== 'ClientMessage' || type !== opcode) return
    client.ReparentWindow(data[2], bar, 0, 0)
    client.ConfigureWindow(data[2], { width: 40, height: 30 })
    client.MapWindow(data[2])
  })
  client.SetSelectionOwner(bar, selection, 0)
  await client.sync()
  return x
}

test('an icon shows in the tray, hears clicks, and moves to a panel that was started anew', async () => {
  const { display, stop } = await startVirtualDisplay()
  onTestFinished(stop)
  const x = await XDisplay.open(display)
  expect((await TrayArea.find(x)).isPresent).toBe(false)
  const firstPanel = await startPanel(display, 100)
  const colourAt = async (left: number, top: number) => {
    const { data } = await ask<{ data: Buffer }>((answer) =>
      x.client.GetImage(2, x.root, left, top, 1, 1, 0xffffff, answer),
    )
    return data.toString('hex', 0, 3) // blue, green, red
  }
  const presses: IconPress[] = []
  const area = await TrayArea.find(x)
  area.add(yellow, (press) => presses.push(press))

  await vi.waitFor(async () => expect(await colourAt(120, 115)).toBe('00c8ff'))
  expect(await colourAt(102, 115)).toBe('ff0000') // beside the picture, the panel shows

  const { xtest } = x.extensions
  xtest.FakeInput(6, 0, 0, x.root, 120, 115) // moves the pointer there, then presses and lets go the right button
  for (const event of [4, 5]) xtest.FakeInput(event, 3, 0, 0, 0, 0)
  await vi.waitFor(() => expect(presses).toHaveLength(1))
  expect(presses[0]).toMatchObject({ button: 3, bounds: { x: 100, y: 100, width: 40, height: 30 } })

  firstPanel.client.terminate()
  await vi.waitFor(() => expect(area.isPresent).toBe(false))
  await startPanel(display, 300)
  await vi.waitFor(async () => expect(await colourAt(120, 315)).toBe('00c8ff'))
})
