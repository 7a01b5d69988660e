import { setTimeout as sleep } from 'node:timers/promises'
import { readDisplays } from '@orvelle/shell/screen/read-displays.ts'
import { startVirtualDisplay } from '@orvelle/shell/virtual-display.ts'
import { ask, XDisplay } from '@orvelle/shell/x11/x-display.ts'
import { WindowVideoRenderer } from '@orvelle/webrtc/window-video-renderer.ts'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { bothEnds, carryDirectly } from './fixtures/capture/carry-directly.ts'
import { ColouredWindow, colourAt, type Field } from './fixtures/capture/coloured-window.ts'
import { shareDesktop, steer, windowsOf } from './fixtures/capture/share-desktop.ts'
import { keepTrying } from './patience.ts'

const displays = await Promise.all([startVirtualDisplay(), startVirtualDisplay()])
const [there, here] = (await Promise.all(displays.map(({ display }) => XDisplay.open(display)))) as [XDisplay, XDisplay]
const insets = { top: 40, left: 5, bottom: 5, right: 5 }
const [blue, orange, green, white] = [0x3060c0, 0xf08020, 0x20a040, 0xffffff]

let stream: MediaStream
let video: MediaStreamTrack

beforeAll(async () => {
  process.env.DISPLAY = displays[0]!.display
  stream = await shareDesktop(there)
  video = await carryDirectly(stream)
  process.env.DISPLAY = displays[1]!.display
})

afterAll(async () => {
  await Promise.all(displays.map(({ stop }) => stop()))
})

/** A pair window on this side that shows a window of the other. */
async function openPair(remoteId: number, place: Omit<Field, 'color'>) {
  const window = await ColouredWindow.open(here, { ...place, color: white })
  const renderer = new WindowVideoRenderer(video, bothEnds, 0)
  renderer.renderToWindow(remoteId, window.handle, insets)
  return { window, renderer }
}

/** Waits until these points of a desktop have a colour, within the codec's tolerance. */
async function expectColour(x: XDisplay, color: number, ...points: [left: number, top: number][]) {
  const differenceTo = (seen: number) =>
    Math.max(...[0, 8, 16].map((shift) => Math.abs(((color >> shift) & 255) - ((seen >> shift) & 255))))
  await keepTrying(async () => {
    for (const [left, top] of points) {
      const seen = await colourAt(x, left, top)
      expect(differenceTo(seen), `${left},${top} is ${seen.toString(16)}`).toBeLessThan(16)
    }
  })
}

/** Ends the connections that other threads of this process have to the display. */
async function dropThreads({ client, display, extensions }: XDisplay) {
  const [all, byProcessId] = [0, 2]
  const connections = await ask<{ client: number; value: number[] }[]>((answer) =>
    extensions.res.QueryClientIds([{ client: all, mask: byProcessId }], answer),
  )
  const own = client.AllocID() & ~display.resource_mask
  for (const { client: firstId, value } of connections) {
    if (value[0] !== process.pid || firstId === own) continue
    // The server wants the id of something that the connection has made.
    for (let id = firstId; id < firstId + 5000; id++) client.KillClient(id)
  }
}

test('a covered window is shown pixel-exact, also after it was resized, hidden and closed', async () => {
  const size = { width: 601, height: 401 }
  const box = { x: 300, y: 200, width: 40, height: 40, color: orange }
  const shared = await ColouredWindow.open(there, { x: 100, y: 100, ...size, color: blue }, [box])
  const cover = await ColouredWindow.open(there, { x: 0, y: 0, width: 1600, height: 900, color: green })
  await steer(stream, windowsOf([shared.id]))
  const { window, renderer } = await openPair(shared.id, { x: 20, y: 20, width: 611, height: 446 })
  await expectColour(here, blue, [25, 60], [625, 460], [324, 259], [365, 300])
  await expectColour(here, orange, [325, 260], [364, 299])
  await expectColour(here, white, [24, 60], [25, 59], [626, 60], [25, 461])
  await expect.poll(() => colourAt(here, 325, 260)).toBe(orange) // What rests is shown without any loss.

  shared.setBounds({ width: 320, height: 220 })
  await expectColour(here, orange, [614, 460])
  await expectColour(here, white, [620, 460]) // The picture keeps its shape.
  shared.hide()
  await sleep(300)
  await expectColour(here, orange, [614, 460])
  shared.setBounds(size)
  shared.show()
  await expectColour(here, blue, [625, 460])

  shared.close()
  const shown = renderer.getFrameCount()
  await expect.poll(() => renderer.getFrameCount()).toBeGreaterThan(shown + 2)
  await expectColour(here, orange, [325, 260])

  renderer.setWorkArea({ top: 0, left: 0, bottom: 0, right: 0 })
  await expectColour(here, blue, [20, 41], [630, 444])
  renderer.stopRenderingToWindow()
  await expectColour(here, white, [325, 260])
  window.close()
  cover.close()
})

test('one video carries several windows and their attached windows', async () => {
  const place = { y: 100, width: 400, height: 300 }
  const first = await ColouredWindow.open(there, { x: 100, ...place, color: blue })
  const second = await ColouredWindow.open(there, { x: 200, ...place, color: green })
  const dialog = await ColouredWindow.open(there, { x: 150, y: 150, width: 100, height: 100, color: orange })
  await steer(stream, windowsOf([first.id, second.id], [dialog.id]))
  const pairs = [
    await openPair(first.id, { x: 0, y: 0, width: 410, height: 345 }),
    await openPair(second.id, { x: 500, y: 0, width: 410, height: 345 }),
  ]
  await expectColour(here, blue, [10, 50], [300, 200])
  await expectColour(here, green, [800, 200])
  await expectColour(here, orange, [60, 95], [510, 95])

  pairs[0]!.renderer.pause()
  first.fill(white)
  second.fill(white)
  await expectColour(here, white, [800, 200])
  await expectColour(here, blue, [300, 200])
  pairs[0]!.renderer.unpause()
  await expectColour(here, white, [300, 200])

  pairs[0]!.window.close()
  second.fill(green)
  await expectColour(here, green, [800, 200])
  for (const { renderer } of pairs) renderer.stopRenderingToWindow()
  pairs[1]!.window.close()
  for (const window of [first, second, dialog]) window.close()
})

test('the same windows are shown again soon after the capture or the painter has lost its display', async () => {
  const shared = await ColouredWindow.open(there, { x: 100, y: 100, width: 400, height: 300, color: blue })
  await steer(stream, windowsOf([shared.id]))
  const { window, renderer } = await openPair(shared.id, { x: 0, y: 0, width: 410, height: 345 })
  await expectColour(here, blue, [200, 200])
  for (const [side, color] of [
    [there, green],
    [here, orange],
  ] as const) {
    await dropThreads(side)
    shared.fill(color)
    await expectColour(here, color, [200, 200])
  }
  renderer.stopRenderingToWindow()
  window.close()
  shared.close()
})

test('a whole display is shown, with a border for its sharer, and stopping leaves nothing behind', async () => {
  const [display] = await readDisplays(there)
  const window = await ColouredWindow.open(there, { x: 800, y: 450, width: 780, height: 430, color: blue })
  const share = {
    orvelleIsCapturer: true,
    orvelleDisplaySharing: display!.id,
    localUserColor: orange,
    showDisplaySharingBorder: true,
  } as const
  await steer(stream, share)
  const { renderer } = await openPair(display!.id, { x: 0, y: 0, width: 810, height: 495 })
  await expectColour(there, orange, [2, 2], [1597, 897])
  await expectColour(here, blue, [410, 270], [785, 470])
  window.fill(green)
  await expectColour(here, green, [410, 270])

  await steer(stream, { orvelleIsCapturer: true, orvelleForceEnd: true })
  await expect.poll(() => colourAt(there, 2, 2)).not.toBe(orange)
  await steer(stream, share)
  const framesOfChange = async () => {
    const shown = renderer.getFrameCount()
    window.fill(shown % 2 ? blue : white)
    await sleep(1000)
    return renderer.getFrameCount() - shown
  }
  await expect.poll(framesOfChange).toBe(0) // Some may still be on their way.
  renderer.stopRenderingToWindow()
})
