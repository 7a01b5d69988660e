import { setTimeout as sleep } from 'node:timers/promises'
import type { OrvelleRecord } from '@orvelle/lib-ipc/contracts/types/rooms.ts'
import { ColouredWindow, colourAt, colourDistance } from '../fixtures/capture/coloured-window.ts'
import { gatherTeam } from '../fixtures/conference/gather-team.ts'
import type { Member } from '../fixtures/conference/member.ts'
import { figure, type Figure } from '@orvelle/shell/bench/figure.ts'

const roundCount = 10
const colours = [0x3060c0, 0xf08020]

/** A session from its start until the first pictures of another member: of the camera and of a shared window. */
export async function benchJoin(): Promise<Figure[]> {
  const { members, room, end } = await gatherTeam('ann', 'bob')
  const [ann, bob] = members as [Member, Member]
  try {
    await ann.join(room)
    await ann.turnCameraOn()
    const place = { x: 100, y: 100, width: 800, height: 600, color: 0 }
    const shared = await ColouredWindow.open(ann.display, place)
    await ann.share(shared)
    const [cameras, windows, bare]: [number[], number[], number[]] = [[], [], []]
    for (let round = 0; round < roundCount; round++) {
      const colour = colours[round % 2]!
      shared.fill(colour)
      const [camera, window] = await timePictures(bob, room, ann, shared, colour)
      cameras.push(camera)
      windows.push(window)
      bare.push(await bob.inWindow(() => media.timeBarePicture()))
      await bob.leave()
    }
    return [
      figure("join until another's camera is seen", median(cameras), 'ms', median(bare)),
      figure("join until another's window is seen", median(windows), 'ms', median(bare)),
    ]
  } finally {
    await end()
  }
}

/** Counted from the moment at which the session opens its conferences. */
async function timePictures(
  member: Member,
  room: OrvelleRecord,
  sharer: Member,
  shared: ColouredWindow,
  colour: number,
): Promise<[camera: number, window: number]> {
  const [camera, window] = await Promise.all([
    member.inWindow(() => media.firstPicture()),
    waitForColour(member, colour),
    member.join(room),
    member.show(sharer, shared),
  ])
  const start = await member.inSession(() => session.openedAt)
  return [camera - start, window - start]
}

async function waitForColour({ display }: Member, colour: number): Promise<number> {
  while (colourDistance(await colourAt(display, 400, 400), colour) > 24) await sleep(5)
  return Date.now()
}

/** The first round also loads what later ones find. */
const median = ([, ...times]: number[]) => times.sort((one, other) => one - other)[times.length >> 1]!
