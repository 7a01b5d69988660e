import { setTimeout as sleep } from 'node:timers/promises'
import { withTimeout } from '@orvelle/lib-base/with-timeout.ts'
import { type Figure, medianTime } from '@orvelle/shell/bench/figure.ts'
import { colourAt } from '../fixtures/capture/coloured-window.ts'
import { boundsOf, shareWindows, startProgram, xdotool } from '../fixtures/meeting/desktop.ts'
import type { Member } from '../fixtures/meeting/member.ts'
import { PairWindow } from '../fixtures/meeting/pair-window.ts'
import { launchTeam } from '../fixtures/meeting/team.ts'
import { longestWaitMs, until } from '../patience.ts'

const rounds = 40
const pauseMs = 250
const [keyPress, buttonPress] = [2, 4]
const [spaceKey, backspaceKey] = [65, 22]

/** A viewer's clicks and keys in another instance's windows, against the same on the sharer's own display. */
export async function benchControl(): Promise<Figure[]> {
  const { office, members, room } = await launchTeam(['Ann', 'Bob'])
  return office.during(async () => {
    const [ann, bob] = members
    await Promise.all(members.map((member) => member.join(room)))
    await Promise.all([ann.meets(bob), bob.meets(ann)])
    const echo = await benchEcho(ann, bob)
    return [await benchClick(ann, bob), echo]
  })
}

async function benchClick(sharer: Member, viewer: Member): Promise<Figure> {
  const { display } = sharer
  const { client, root } = display
  const window = client.AllocID()
  client.CreateWindow(window, root, 0, 0, 600, 400, 0, 0, 0, 0, { backgroundPixel: 0xffffff })
  display.setProperty(window, 'WM_NAME', 'STRING', 'Target')
  let pressed = Promise.withResolvers<void>()
  display.watch(window, client.eventMask.ButtonPress!, ({ name }) => name === 'ButtonPress' && pressed.resolve())
  client.MapWindow(window)
  await xdotool(sharer, 'search', '--sync', '--onlyvisible', '--name', '^Target$')

  const timeClicksOf = (member: Member) =>
    timeRounds(async () => {
      pressed = Promise.withResolvers()
      tap(member, buttonPress, 1)
      await withTimeout(pressed.promise, longestWaitMs, `${member.name}'s click has not arrived`)
    })
  await xdotool(sharer, 'mousemove', '--window', window, 300, 200)
  const own = await timeClicksOf(sharer)
  await shareWindows(sharer, window)
  await takeControl(viewer, 'Ann - Node')
  return medianTime('click until the shared window gets it', await timeClicksOf(viewer), own)
}

/** A space moves the terminal's block cursor off the first cell, and a backspace brings it back. */
async function benchEcho(sharer: Member, viewer: Member): Promise<Figure> {
  const look = ['-fa', 'DejaVu Sans Mono', '-fs', '14', '-bg', 'white', '-fg', 'black', '-geometry', '80x24+50+50']
  const xterm = await startProgram(sharer, 'Shell', ['xterm', '-T', 'Shell', ...look, '-e', 'cat'])
  const { x, y, width, height } = await boundsOf(sharer, xterm.id)
  const cell = { x: 8, y: 14 }

  async function timeKeysOf(member: Member, point: [x: number, y: number]): Promise<number[]> {
    const isCursorThere = async () => ((await colourAt(member.display, ...point)) & 0xff) < 128
    await until(`the cursor on ${member.name}'s screen`, isCursorThere)
    return timeRounds(async (round) => {
      const isBackspace = round % 2 === 1
      tap(member, keyPress, isBackspace ? backspaceKey : spaceKey)
      await until(`the echo on ${member.name}'s screen`, async () => (await isCursorThere()) === isBackspace, 1)
    })
  }
  const own = await timeKeysOf(sharer, [x + cell.x, y + cell.y])
  await shareWindows(sharer, xterm.id)
  const pair = await takeControl(viewer, 'Ann - Xterm')
  await viewer.hasDirectChannelTo(sharer)
  const remote = await timeKeysOf(viewer, await pair.pointAt(cell.x / width, cell.y / height))
  xterm.end()
  return medianTime('key until its echo is seen', remote, own)
}

async function takeControl(viewer: Member, title: string): Promise<PairWindow> {
  const pair = await PairWindow.find(viewer, title)
  await pair.chooseMode('Control')
  await pair.click(0.5, 0.5)
  return pair
}

async function timeRounds(act: (round: number) => Promise<void>): Promise<number[]> {
  const times: number[] = []
  for (let round = 0; round < rounds; round++) {
    // An uneven pause keeps the rounds out of step with the capture's frames.
    await sleep(pauseMs + Math.random() * 50)
    const start = performance.now()
    await act(round)
    times.push(performance.now() - start)
  }
  return times
}

/** The event number of a release follows that of its press. */
function tap({ display: { extensions, root } }: Member, press: number, detail: number): void {
  for (const event of [press, press + 1]) extensions.xtest.FakeInput(event, detail, 0, root, 0, 0)
}
