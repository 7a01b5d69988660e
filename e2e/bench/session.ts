import { setTimeout as sleep } from 'node:timers/promises'
import { type Figure, figure, medianTime } from '@orvelle/shell/bench/figure.ts'
import { steadyVoice } from '../fixtures/meeting/steady-voice.ts'
import { launchTeam } from '../fixtures/meeting/team.ts'
import { clickRoom } from './join.ts'
import { benchPeerMessages } from './peer-messages.ts'
import { resourcesOf } from './resources.ts'

const sessionCount = 10
/** The browser ends the processes of closed windows in this time. */
const settleMs = 3000

/** Joins a teammate ten times: how long it takes, how fast messages travel, and what the sessions leave behind. */
export async function benchSession(): Promise<Figure[]> {
  const voice = await steadyVoice()
  const { office, members, room } = await launchTeam(['Ann', 'Bob'], { args: voice.args })
  const [ann, bob] = members
  try {
    return await office.during(async () => {
      await ann.join(room)
      const [joins, bare]: [number[], number[]] = [[], []]
      const uses: ReturnType<typeof resourcesOf>[] = []
      for (let count = 0; count < sessionCount; count++) {
        const { window, clickedAt } = await clickRoom(bob, room)
        joins.push((await window.evaluate(() => media.firstSound())) - clickedAt)
        bare.push(await window.evaluate(() => media.timeBareCall('audio')))
        await bob.leave()
        await sleep(settleMs)
        uses.push(resourcesOf(bob.application.processes()))
      }
      await bob.join(room)
      const [second, last] = [uses[1]!, uses.at(-1)!]
      return [
        medianTime('click on a room until the teammate is heard', joins, bare),
        await benchPeerMessages(bob, ann),
        figure('memory after ten sessions', last.memoryMb, 'MB', second.memoryMb),
        figure('threads after ten sessions', last.threads, '', second.threads),
        figure('descriptors after ten sessions', last.descriptors, '', second.descriptors),
      ]
    })
  } finally {
    await voice.remove()
  }
}
