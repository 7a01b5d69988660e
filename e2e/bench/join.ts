import type { OrvelleRecord } from '@orvelle/lib-ipc/contracts/types/rooms.ts'
import { type Figure, medianTime } from '@orvelle/shell/bench/figure.ts'
import type { Page } from 'playwright-core'
import { colourAt } from '../fixtures/capture/coloured-window.ts'
import { asBlinkColour, shareBlinkingWindow } from '../fixtures/meeting/blinking-window.ts'
import type { Member } from '../fixtures/meeting/member.ts'
import { launchTeam } from '../fixtures/meeting/team.ts'
import { until } from '../patience.ts'

const roundCount = 10

/** Clicks the room, and returns the session window's page with the clock's time of the click. */
export async function clickRoom(member: Member, room: OrvelleRecord): Promise<{ window: Page; clickedAt: number }> {
  const entry = member.entryOf(room)
  const click = await entry.evaluateHandle((element) => ({
    time: new Promise<number>((resolve) =>
      element.addEventListener('click', () => resolve(Date.now()), { once: true }),
    ),
  }))
  await entry.click()
  const window = await member.sessionWindow()
  await window.waitForFunction(() => 'media' in globalThis, undefined, { polling: 20 })
  return { window, clickedAt: await click.evaluate(({ time }) => time) }
}

/** A session from the click on its room until the first pictures of another member: its camera and its window. */
export async function benchJoin(): Promise<Figure[]> {
  const { office, members, room } = await launchTeam(['Ann', 'Bob'])
  const [ann, bob] = members
  return office.during(async () => {
    await ann.join(room)
    await ann.click('Turn on camera')
    await shareBlinkingWindow(ann)
    const [cameras, windows, bare]: [number[], number[], number[]] = [[], [], []]
    for (let round = 0; round < roundCount; round++) {
      const { window, clickedAt } = await clickRoom(bob, room)
      const [camera, shared] = await Promise.all([window.evaluate(() => media.firstPicture()), whenWindowIsSeen(bob)])
      cameras.push(camera - clickedAt)
      windows.push(shared - clickedAt)
      bare.push(await window.evaluate(() => media.timeBareCall('video')))
      await bob.leave()
    }
    return [
      medianTime("join until another's camera is seen", cameras, bare),
      medianTime("join until another's window is seen", windows, bare),
    ]
  })
}

/** The first pair window opens in the upper left of the screen. */
async function whenWindowIsSeen({ name, display }: Member): Promise<number> {
  await until(`Ann's window on ${name}'s screen`, async () => asBlinkColour(await colourAt(display, 200, 200)), 5)
  return Date.now()
}
