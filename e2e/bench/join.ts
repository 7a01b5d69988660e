import type { OrvelleRecord } from '@orvelle/lib-ipc/contracts/types/rooms.ts'
import { type Figure, medianTime } from '@orvelle/shell/bench/figure.ts'
import type { Page } from 'playwright-core'
import type { Member } from '../fixtures/meeting/member.ts'
import { launchTeam } from '../fixtures/meeting/team.ts'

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

/** A session from the click on its room until the first pictures of another member. */
export async function benchJoin(): Promise<Figure[]> {
  const { office, members, room } = await launchTeam(['Ann', 'Bob'])
  const [ann, bob] = members
  try {
    await ann.join(room)
    await ann.click('Turn on camera')
    const [cameras, bare]: [number[], number[]] = [[], []]
    for (let round = 0; round < roundCount; round++) {
      const { window, clickedAt } = await clickRoom(bob, room)
      cameras.push((await window.evaluate(() => media.firstPicture()))! - clickedAt)
      bare.push(await window.evaluate(() => media.timeBareCall('video')))
      await bob.leave()
    }
    return [medianTime("join until another's camera is seen", cameras, bare)]
  } finally {
    await office.close()
  }
}
