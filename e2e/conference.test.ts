import path from 'node:path'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { findProcesses } from './application.ts'
import { ColouredWindow, colourAt, colourDistance } from './fixtures/capture/coloured-window.ts'
import { gatherTeam } from './fixtures/conference/gather-team.ts'
import type { Member } from './fixtures/conference/member.ts'

const patience = { timeout: 60_000 }
const [blue, orange] = [0x3060c0, 0xf08020]

let team: Awaited<ReturnType<typeof gatherTeam>>
let ann: Member
let bob: Member
let carl: Member

beforeAll(async () => {
  team = await gatherTeam('ann', 'bob', 'carl')
  ;[ann, bob, carl] = team.members as [Member, Member, Member]
}, 180_000)

/** Whatever has happened, a leave turns everything off. */
afterEach(async ({ task }) => {
  for (const { application } of task.result?.state === 'fail' ? team.members : []) {
    await application.keepEvidence(`${task.name} ${path.basename(application.folder)}`)
  }
  for (const member of team.members) member.signal('SIGCONT') // Or nobody could ask it to leave.
  const stillOn = await Promise.all(team.members.map((member) => member.leave()))
  expect(stillOn.flat()).toEqual([])
})

afterAll(() => team?.end())

const join = (...members: Member[]) => Promise.all(members.map((member) => member.join(team.room)))

/** Waits until a member hears these others, and sees those through their cameras. */
const expectPerceived = (member: Member, heard: string[], seen: string[] = []) =>
  expect.poll(() => member.inWindow(() => media.perceived()), patience).toEqual({ heard, seen })

/** A window of Ann's with a box in it. */
const openWindow = () =>
  ColouredWindow.open(ann.display, { x: 100, y: 100, width: 800, height: 600, color: blue }, [
    { x: 300, y: 200, width: 40, height: 40, color: orange },
  ])

/** Waits until a member sees Ann's window to the pixel, but for what coding changes. */
async function expectShown({ display }: Member): Promise<void> {
  const points = [
    [56, 91, blue],
    [353, 292, blue],
    [357, 292, orange],
    [392, 327, orange],
    [397, 332, blue],
  ] as const
  const differences = async () => {
    const seen = await Promise.all(points.map(([left, top]) => colourAt(display, left, top)))
    return seen.map((colour, index) => colourDistance(colour, points[index]![2]))
  }
  await expect.poll(async () => Math.max(...(await differences())), patience).toBeLessThan(24)
}

test('two members hear, see and show each other, also after a change of devices and a rejoin', async () => {
  await join(ann, bob)
  await Promise.all([expectPerceived(ann, ['bob']), expectPerceived(bob, ['ann'])])
  const shared = await openWindow()
  await ann.share(shared)
  await bob.show(ann, shared)
  await expectShown(bob)

  await ann.inSession(() => session.conferences.muteAudio())
  await expectPerceived(bob, [])
  const [first] = await ann.mediaInUse()
  await ann.changeMicrophone()
  await ann.turnCameraOn()
  await expectPerceived(bob, [], ['ann'])
  expect(await ann.mediaInUse()).not.toContain(first)
  await ann.inSession(() => session.conferences.unmuteAudio())
  await expectPerceived(bob, ['ann'], ['ann'])

  expect(await bob.leave()).toEqual([])
  await expectPerceived(ann, [])
  await join(bob)
  await bob.show(ann, shared)
  await Promise.all([expectPerceived(ann, ['bob']), expectPerceived(bob, ['ann'], ['ann']), expectShown(bob)])
}, 300_000)

test('a third member comes and goes', async () => {
  await join(ann, bob)
  await ann.turnCameraOn()
  const shared = await openWindow()
  await ann.share(shared)
  await expectPerceived(bob, ['ann'], ['ann'])
  await expect.poll(() => bob.isDirect(), patience).toBe(true)

  await join(carl)
  await Promise.all([bob.show(ann, shared), carl.show(ann, shared)])
  await Promise.all([
    expectPerceived(ann, ['bob', 'carl']),
    expectPerceived(bob, ['ann', 'carl'], ['ann']),
    expectPerceived(carl, ['ann', 'bob'], ['ann']),
    expectShown(bob),
    expectShown(carl),
  ])
  expect(await bob.isDirect()).toBe(false)

  expect(await carl.leave()).toEqual([])
  await expect.poll(() => bob.isDirect(), patience).toBe(true)
  await expectPerceived(bob, ['ann'], ['ann'])
  shared.fill(orange)
  await expect
    .poll(() => colourAt(bob.display, 60, 100).then((colour) => colourDistance(colour, orange)))
    .toBeLessThan(24)
}, 300_000)

test('a member whose machine stands still for a moment stays; after a while he is gone, and can come back', async () => {
  await join(ann, bob)
  await Promise.all([expectPerceived(ann, ['bob']), expectPerceived(bob, ['ann'])])
  bob.signal('SIGSTOP')
  await expectPerceived(ann, [])
  bob.signal('SIGCONT')
  await Promise.all([expectPerceived(ann, ['bob']), expectPerceived(bob, ['ann'])])

  bob.signal('SIGSTOP')
  await expect.poll(() => ann.inSession(() => session.hasMembers()), patience).toBe(false)
  bob.signal('SIGCONT')
  await expect.poll(() => bob.inSession(() => session.state), patience).toBe('lost')
  expect(await bob.leave()).toEqual([])
  await join(bob)
  await Promise.all([expectPerceived(ann, ['bob']), expectPerceived(bob, ['ann'])])
}, 300_000)

test('a lost server ends the session, and the next one finds it again', async () => {
  await join(ann, bob)
  for (const server of findProcesses(`--port=${team.conferencePort}`)) process.kill(parseInt(server), 'SIGKILL')
  for (const member of [ann, bob]) {
    await expect.poll(() => member.inSession(() => session.state), patience).toBe('lost')
    expect(await member.leave()).toEqual([])
  }
  await join(ann, bob)
  await Promise.all([expectPerceived(ann, ['bob']), expectPerceived(bob, ['ann'])])
}, 300_000)
