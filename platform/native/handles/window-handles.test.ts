import { execFileSync, spawn } from 'node:child_process'
import { setTimeout as sleep } from 'node:timers/promises'
import { NativeImage } from '@orvelle/shell/images/native-image.ts'
import { startVirtualDisplay } from '@orvelle/shell/virtual-display.ts'
import { ask, XDisplay } from '@orvelle/shell/x11/x-display.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import { DesktopInput } from '../input/desktop-input.ts'
import { WindowList } from '../windows/window-list.ts'
import { WindowHandles } from './window-handles.ts'

const [red, blue] = [0xff0000, 0x0000ff]

function pictureOf(colour: number, width: number): NativeImage {
  const pixel = [colour >> 16, (colour >> 8) & 0xff, colour & 0xff, 0xff]
  return new NativeImage({
    width,
    height: 20,
    pixels: Uint8Array.from({ length: 80 * width }, (_, i) => pixel[i % 4]!),
  })
}

function buttonOf(colour: number, foldedColour = colour) {
  const picture = pictureOf(colour, 80)
  return { plain: picture, pointed: picture, folded: pictureOf(foldedColour, 30) }
}

test("a pointer that rests on a window's upper edge gets its buttons, which cover nothing of the window", async () => {
  const { display, stop } = await startVirtualDisplay()
  onTestFinished(stop)
  const x = await XDisplay.open(display)
  const list = new WindowList(x)
  const user = (line: string) => execFileSync('xdotool', line.split(' '), { env: { ...process.env, DISPLAY: display } })
  for (const [title, place] of [
    ['Back', '40x10+300+300'],
    ['Front', '40x10+900+300'],
  ] as const) {
    const terminal = spawn('xterm', ['-display', display, '-title', title, '-geometry', place])
    onTestFinished(() => void terminal.kill())
    await expect.poll(() => list.read()).toMatchObject(title === 'Back' ? [{}] : [{}, {}])
  }
  const [front, back] = await list.read()
  const colourAt = (left: number, top: number) =>
    ask<{ data: Buffer }>((answer) => x.client.GetImage(2, x.root, left, top, 1, 1, 0xffffff, answer)).then(
      ({ data }) => data.readUIntLE(0, 3),
    )
  const focus = () => ask<{ focus: number }>((answer) => x.client.GetInputFocus(answer))

  const input = await DesktopInput.open(() => false, display)
  const onClick = vi.fn()
  const buttons = { Share: buttonOf(red), Ask: buttonOf(blue), Stop: buttonOf(blue, red) }
  const edgeOf = ({ frame }: typeof back & object) => ({ x: frame.x + 150, y: frame.y + 5 })
  const rest = edgeOf(back!)
  const focused = await focus()
  user(`mousemove ${rest.x} ${rest.y}`)

  // The pointer may have come to rest before the buttons are known.
  const handles = await WindowHandles.open(buttons, input, onClick, display)
  onTestFinished(() => (handles.end(), input.close()))
  handles.show(
    new Map([
      [back!.id, ['Share', 'Ask']],
      [front!.id, ['Stop']],
    ]),
  )
  await expect.poll(() => colourAt(rest.x - 5, rest.y - 10)).toBe(red)
  expect(await colourAt(rest.x + 5, rest.y - 10)).toBe(blue)
  // A press that slides off the button is taken back.
  user(`mousemove ${rest.x + 5} ${rest.y - 10} mousedown 1 mousemove ${rest.x + 5} ${rest.y} mouseup 1`)
  // On a slow machine the handle has gone by now, until the pointer moves again.
  const isStillThere = async () => {
    if ((await colourAt(rest.x + 5, rest.y - 10)) === blue) return true
    user(`mousemove ${rest.x} ${rest.y} mousemove ${rest.x + 5} ${rest.y}`)
    return false
  }
  await expect.poll(isStillThere, { interval: 1000 }).toBe(true)
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  user(`mousemove ${rest.x + 5} ${rest.y - 10} click 1`)
  await expect.poll(() => onClick.mock.calls).toEqual([[back!.id, 'Ask']])
  user('click 1') // Many people double-click everything.
  expect(await focus()).toEqual(focused)
  vi.runAllTimers()
  vi.useRealTimers()
  await expect.poll(() => colourAt(rest.x + 5, rest.y - 10)).not.toBe(blue)

  // A maximized window leaves no room above, so its handle is only an icon until the pointer rests there. It unfolds
  // beside the pointer, whose next click the window gets.
  user(`mousemove 1500 800`)
  x.tellWindowManager(front!.id, '_NET_WM_STATE', [
    1,
    x.atom('_NET_WM_STATE_MAXIMIZED_VERT'),
    x.atom('_NET_WM_STATE_MAXIMIZED_HORZ'),
    2,
  ])
  await expect.poll(async () => (await list.read()).find(({ id }) => id === front!.id)!.frame.y).toBe(0)
  let looks = 0
  async function unfoldedColour(): Promise<number> {
    const colour = await colourAt(760, 15)
    const isFolded = (await colourAt(730, 2)) === red
    // An icon that is left alone goes, and comes back once the pointer has moved.
    if (colour !== blue) user(isFolded ? 'mousemove 730 18' : `mousemove ${700 + (looks++ % 2)} 6`)
    return colour
  }
  expect(await unfoldedColour()).not.toBe(blue)
  await expect.poll(() => colourAt(730, 2)).toBe(red)
  expect(await colourAt(730, 15)).not.toBe(blue)
  await expect.poll(unfoldedColour, { interval: 2000 }).toBe(blue)
  expect(await colourAt(730, 15)).not.toBe(blue)
  // A member's click must not meet the handle.
  await input.movePointer('ann', { window: front!.id, x: 30, y: 30 })
  await expect.poll(() => colourAt(760, 15)).not.toBe(blue)

  // Of two instances on one desktop, only the one that began last has handles.
  const others = await WindowHandles.open({ ...buttons, Stop: buttonOf(blue) }, input, onClick, display)
  onTestFinished(() => others.end())
  others.show(new Map([[front!.id, ['Stop']]]))
  const iconAfterMove = () => {
    user(`mousemove ${800 + (looks++ % 2)} 6`)
    return sleep(1000).then(() => colourAt(830, 2))
  }
  await iconAfterMove() // The first instance holds back for a second after a member's move.
  await expect.poll(iconAfterMove).toBe(blue)
  expect(user('search --onlyvisible --name ^Orvelle.Tab$').toString().trim().split('\n')).toHaveLength(1)
})
