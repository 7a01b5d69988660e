import { expect, test } from 'vitest'
import { colourDistance } from './fixtures/capture/coloured-window.ts'
import { shareWindows, startProgram } from './fixtures/meeting/desktop.ts'
import { expectPerceived } from './fixtures/meeting/expectations.ts'
import { PairWindow } from './fixtures/meeting/pair-window.ts'
import { openMeeting } from './fixtures/meeting/team.ts'

const blue = 0x2040c0
const picture = 'data:image/gif;base64,R0lGODlhAQABAAAAACwAAAAAAQABAAACAkQBADs='

test("two people sign up, meet and share a window through their team's server", async () => {
  const { members } = await openMeeting(['Ann', 'Bob'], { hasTeamServer: true })
  const [ann, bob] = members
  expect(ann.application.processes().filter((line) => line.includes('/services/'))).toEqual([])
  await expectPerceived(ann, ['Bob'])
  await expectPerceived(bob, ['Ann'])

  const terminal = await startProgram(ann, 'Shell', [
    'xterm',
    '-T',
    'Shell',
    '-bg',
    `#${blue.toString(16)}`,
    '-e',
    'cat',
  ])
  await shareWindows(ann, terminal.id)
  const window = await PairWindow.find(bob, 'Ann - Xterm')
  await expect.poll(async () => colourDistance(await window.colourAt(0.3, 0.6), blue)).toBeLessThan(12)

  const address = await ann.person.do((args) => services.cloud.uplodUserImage(...args), [ann.user, picture] as const)
  const typeForBob = await bob.person.do(async (address) => (await (await fetch(address)).blob()).type, address)
  expect([new URL(address).protocol, typeForBob]).toEqual(['https:', 'image/gif'])
})
