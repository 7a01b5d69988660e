import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { asBlinkColour, blinkColours, shareBlinkingWindow } from './fixtures/meeting/blinking-window.ts'
import { expectBackInMainMenu, expectInRecord, expectPerceived } from './fixtures/meeting/expectations.ts'
import type { Member } from './fixtures/meeting/member.ts'
import { PairWindow } from './fixtures/meeting/pair-window.ts'
import { sharedTeam } from './fixtures/meeting/shared-team.ts'

const team = await sharedTeam(['Ann', 'Bob', 'Carl'])
const [ann, bob, carl] = team.members

const join = (...members: Member[]) => Promise.all(members.map((member) => member.join(team.room)))

async function leave(...members: Member[]): Promise<void> {
  await Promise.all(members.map((member) => member.leave()))
  await Promise.all(members.map(expectBackInMainMenu))
}

const findAnnsWindow = (viewer: Member) => PairWindow.find(viewer, 'Ann - Xterm')

async function expectLive(window: PairWindow): Promise<void> {
  for (const colour of blinkColours) {
    await expect.poll(() => window.colourAt(0.5, 0.5).then(asBlinkColour)).toBe(colour)
  }
}

/** Whether both conferences run without the bridge. Each begins with it, and logs its id then. */
async function isDirect({ application }: Member): Promise<boolean> {
  const logs = await Promise.all(['main.log', 'renderer.log'].map((name) => application.log(name)))
  return logs.every((log) =>
    log
      .match(/Conference unique ID set|Peer-to-peer status updated p2p=\w+/g)
      ?.at(-1)
      ?.endsWith('true'),
  )
}

test('two members hear, see and show each other, also after a change of devices and a rejoin', async () => {
  await ann.person.do(() => services.mainMenu.updateLocalAppSettings({ useNoiseReduction: true }))
  const [window] = await join(ann, bob)
  await Promise.all([expectPerceived(ann, ['Bob']), expectPerceived(bob, ['Ann'])])
  await expectInRecord(team, ['Ann', 'Bob'])
  const startSeenBy = ({ person }: Member) => person.do(() => services.session.getSessionStartTime())
  await expect.poll(() => startSeenBy(ann)).toEqual(expect.any(Date))
  await expect.poll(() => startSeenBy(bob)).toEqual(await startSeenBy(ann))

  const shared = await shareBlinkingWindow(ann)
  await expectLive(await findAnnsWindow(bob))

  await ann.click('Mute')
  await expectPerceived(bob, [])
  await window!.getByLabel('Select your microphone').selectOption({ label: 'Fake Audio Input 2' })
  await ann.click('Turn on camera')
  await expectPerceived(bob, [], ['Ann'])
  await window!.getByLabel('Select your camera').selectOption({ label: 'fake_device_2' })
  await ann.click('Unmute')
  await expectPerceived(bob, ['Ann'], ['Ann'])
  const inUse = () => window!.evaluate(() => media.inUse().sort())
  await expect.poll(inUse).toEqual(['Fake Audio Input 2', 'fake_device_2', 'graph at 16000 Hz'])

  await leave(bob)
  await Promise.all([expectPerceived(ann, []), expectInRecord(team, ['Ann'])])
  await join(bob)
  await Promise.all([expectPerceived(ann, ['Bob']), expectPerceived(bob, ['Ann'], ['Ann'])])
  await expectLive(await findAnnsWindow(bob))

  // The leave itself turns the devices off, not only the closing of the window.
  await ann.person.do(() => services.session.leaveSession())
  await expect.poll(inUse).toEqual([])
  await leave(ann, bob)
  await expectInRecord(team, [])
  shared.end()
})

test('a third member comes, exchanges messages with both, and moves on to another room', async () => {
  await join(ann, bob)
  await ann.click('Turn on camera')
  await shareBlinkingWindow(ann)
  // The same window must last through every switch between the bridge and a direct call.
  const bobsWindow = await findAnnsWindow(bob)
  await expectPerceived(bob, ['Ann'], ['Ann'])
  await expect.poll(() => isDirect(bob)).toBe(true)

  await join(carl)
  await Promise.all([
    expectPerceived(ann, ['Bob', 'Carl']),
    expectPerceived(bob, ['Ann', 'Carl'], ['Ann']),
    expectPerceived(carl, ['Ann', 'Bob'], ['Ann']),
    expectLive(bobsWindow),
    findAnnsWindow(carl).then(expectLive),
  ])
  await expect.poll(() => isDirect(bob)).toBe(false)
  await Promise.all([carl.hasDirectChannelTo(ann), carl.hasDirectChannelTo(bob)])
  const answered = async () => (await carl.person.do(() => services.peers.sendPings())).map(({ timeout }) => !timeout)
  await expect.poll(answered).toEqual([true, true])

  const garden = await team.makeRoom('Garden')
  await carl.person.do(() => services.frontend.goToMainMenuFromSharing())
  await carl.entryOf(garden).click()
  await carl.mainMenu.getByRole('button', { name: 'Yes' }).click()
  await Promise.all([expectInRecord(team, ['Carl'], garden), expectInRecord(team, ['Ann', 'Bob'])])
  await expect.poll(() => isDirect(bob)).toBe(true)
  await Promise.all([expectPerceived(bob, ['Ann'], ['Ann']), expectPerceived(carl, []), expectLive(bobsWindow)])
  await leave(ann, bob, carl)
})

test('half a minute later, the cameras of three members are as large as at the start', async () => {
  const windows = await join(ann, bob, carl)
  for (const member of team.members) await member.click('Turn on camera')
  const heightsIn = (window: Page) =>
    window
      .locator('.remote video')
      .evaluateAll((videos) => videos.map((video) => (video as HTMLVideoElement).videoHeight))
  const heights = async () => (await Promise.all(windows.map(heightsIn))).flat()
  const six = Array<number>(6).fill(360)
  await expect.poll(heights).toEqual(six)
  await sleep(30_000)
  expect(await heights()).toEqual(six)
  await leave(ann, bob, carl)
})
