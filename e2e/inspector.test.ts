import { existsSync } from 'node:fs'
import { sumBy } from 'es-toolkit'
import type { Locator, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { shareWindows, startProgram } from './fixtures/meeting/desktop.ts'
import { expectBackInMainMenu, expectInRecord } from './fixtures/meeting/expectations.ts'
import { openMeeting } from './fixtures/meeting/team.ts'
import { type Desk, openOffice } from './fixtures/office.ts'
import { makeInvite } from './fixtures/services/invite.ts'
import { startUpdateServer } from './fixtures/update-server.ts'
import { expectErrors } from './logged-errors.ts'

const section = (inspector: Page, name: string) => inspector.getByRole('region', { name })
const button = (within: Page | Locator, name: string) => within.getByRole('button', { name, exact: true })
const cell = (within: Locator, name: string | RegExp) => within.getByRole('cell', { name, exact: true }).first()
const stored = (page: Page, key: string) => page.evaluate((key) => localStorage.getItem(key), key)
const isDescending = (values: number[]) => values.every((value, index) => value <= (values[index - 1] ?? value))
const areTimingsOn = (page: Page) =>
  page.evaluate(() => globalThis.ipcRenderer!.sendSync('timings-capture', 'areTimingsEnabled'))

/** A real click with Control and Shift held. */
async function openInspector({ input, application }: Pick<Desk, 'input' | 'application'>, opener: Locator) {
  await input.pointAt(opener)
  await input.xdotool('keydown', 'ctrl+shift', 'click', 1, 'keyup', 'ctrl+shift')
  return application.page('inspector')
}

async function expectStatisticsOf(inspector: Page, jid: string): Promise<void> {
  const statistics = section(inspector, 'jitsi stats')
  for (const kind of ['capture', 'av']) {
    const table = statistics.locator(`h4:text-is("${kind} stats") + *`)
    await Promise.all([cell(table, 'me').waitFor(), cell(table, jid).waitFor()])
  }
}

test('the quality dialog and the inspector follow a call of two, and the inspector the next call too', async () => {
  const team = await openMeeting(['Ann', 'Bob'], { args: ['--orvelle-direct-ipc'] })
  const [ann, bob] = team.members
  const jidOfBob = async () => (await bob.person.do(() => services.session.localUserJid()))!
  const title = 'List<String> <a href=x>'
  const [own, bobs] = await Promise.all([
    startProgram(ann, 'Notes', ['xterm', '-T', 'Notes', '-geometry', '20x5-0-0', '-e', 'sleep', '600']),
    startProgram(bob, title, ['xterm', '-T', title, '-geometry', '20x5-0-0', '-e', 'sleep', '600']),
  ])
  const window = await ann.sessionWindow()

  await window.locator('#open-call-quality-dialog-button').click()
  const dialog = await ann.application.page('call-quality-dialog')
  await dialog.getByText(/^Network Quality: excellent/).waitFor()
  await dialog.getByText(/^Network Speed: (excellent|good|bad|unavailable)/).waitFor()
  await ann.input.click(dialog.getByRole('link', { name: 'Learn more' }))
  await expect.poll(ann.openedAddress).toMatch(/^http:.*\/help#calls$/)
  await Promise.all([dialog.waitForEvent('close'), ann.input.click(dialog.getByLabel('Close'))])

  const inspector = await openInspector(ann, button(window, 'View'))
  await ann.input.click(button(inspector, 'Expand'))
  await Promise.all([shareWindows(ann, own.id), shareWindows(bob, bobs.id), bob.click('Turn on camera')])
  await button(inspector, 'ipc contacts').click()
  await button(inspector, 'remote config').click()
  await cell(section(inspector, 'local desktops'), /^\(0,0\) \d+x\d+$/).waitFor()
  await cell(section(inspector, 'local windows').locator('.shared'), 'Notes').waitFor()
  await cell(section(inspector, 'remote windows'), title).waitFor()
  await cell(section(inspector, 'processes'), 'Orvelle Inspector').waitFor()
  await cell(section(inspector, 'ipc contacts'), /./).waitFor()
  await cell(section(inspector, 'timings'), 'getWindowVisibleData').waitFor()
  await cell(section(inspector, 'call quality'), 'Capturer RTT').waitFor()
  await inspector.getByText('firebase: CONNECTED').waitFor()
  await expectStatisticsOf(inspector, await jidOfBob())
  await button(inspector, 'Update Remote Config').click()
  await section(inspector, 'remote config').getByText('showFullDisplayBorderWhenCapturing = ').waitFor()
  await button(inspector, 'send pings').click()
  await cell(section(inspector, 'timings'), await jidOfBob()).waitFor()

  await ann.leave()
  await section(inspector, 'session (not started)').waitFor()
  await expect.poll(() => inspector.getByText('waiting for data...', { exact: true }).count()).toBe(2)
  const nextWindow = await ann.join(team.room)
  await expectStatisticsOf(inspector, await jidOfBob())

  const timings = section(inspector, 'timings')
  const column = (index: number) => timings.locator(`tr:has(.name) td:nth-child(${index})`).allInnerTexts()
  const countOfTimings = async () => sumBy(await column(3), Number)
  await timings.getByRole('combobox').selectOption('sort by rate')
  await expect.poll(async () => isDescending((await column(4)).map(Number))).toBe(true)
  const countBeforeReset = await countOfTimings()
  await button(timings, 'reset').click()
  await expect.poll(countOfTimings).toBeLessThan(countBeforeReset)

  await inspector.getByText('Firebase Connection').click()
  await expectInRecord(team, ['Bob'])
  await inspector.getByText('Firebase Connection').click()
  await expectInRecord(team, ['Ann', 'Bob'])

  expectErrors('Data channel closed suddenly', 'BridgeChannel.js')
  await button(inspector.getByRole('form', { name: 'Crash the data channel' }), 'Submit').click()
  await ann.application.logged('TRYING TO CRASH DATA CHANNEL', 1, 'renderer.log')
  await button(inspector, 'Disconnect').click()
  await ann.application.logged('Data channel closed suddenly', 1, 'renderer.log')
  await inspector.getByLabel('Users:').fill('25')
  await button(inspector, 'Update UI').click()
  await expect.poll(() => nextWindow.locator('.video-cell.remote').count()).toBe(19)

  // The member who has been there longest is the moderator.
  expectErrors('Backend disconnected abruptly', 'unable to reach the Orvelle server')
  await bob.leave()
  await bob.join(team.room)
  await ann.meets(bob)
  await bob.application.logged('FINISH: SHARING_CONNECTION', 2, 'renderer.log')
  await button(inspector.getByRole('row', { name: await jidOfBob() }), 'kick').click()
  await expectBackInMainMenu(bob)

  // The quality monitor needs the timings for as long as the call lasts.
  await Promise.all([inspector.waitForEvent('close'), inspector.getByLabel('Close').click({ noWaitAfter: true })])
  await expect.poll(() => stored(ann.mainMenu, 'inspector-open')).toBeNull()
  expect(await areTimingsOn(ann.mainMenu)).toBe(true)
  await ann.leave()
  await expect.poll(() => areTimingsOn(ann.mainMenu)).toBe(false)
})

test("the inspector's settings reach the other processes, and it comes back as it was after a restart", async () => {
  const office = await openOffice({ hasConference: true })
  const updates = await startUpdateServer({ '1.2.3.md': '# Old news', 'min-version-windows.txt': '1.0.0' })
  const env = { ORVELLE_UPDATE_SERVER_URL: updates }
  const [ann, invite] = await Promise.all([office.signedIn('Ann', { env }), makeInvite(office)])
  const inspector = await openInspector(ann, ann.mainMenu.getByLabel('Profile menu'))
  await ann.input.click(button(inspector, 'misc'))

  for (const [name, key] of [
    ['Reset Pairshell', 'ov-date-of-first-shared-pairshell'],
    ['Reset Tolvane Transcription', 'ov-tolvane-summary-auto-start-do-not-remind'],
  ] as const) {
    await ann.mainMenu.evaluate((key) => localStorage.setItem(key, 'true'), key)
    await expect.poll(() => stored(inspector, key)).not.toBeNull()
    await button(inspector.getByRole('form', { name }), 'Submit').click()
    await expect.poll(() => stored(ann.mainMenu, key)).toBeNull()
  }

  const netLog = inspector.getByText(/Toggle network logging to \//)
  await netLog.click()
  const netLogFile = /\/.*\.json/.exec(await netLog.innerText())![0]
  await expect.poll(() => existsSync(netLogFile)).toBe(true)

  const ticked = ['follow_mode', 'Join last used Orvelle on launch', 'enable experimental remote control']
  for (const label of ticked) await inspector.getByText(label).click()
  await inspector.getByLabel('Thread Priority').selectOption('Highest')
  await inspector.getByLabel('Thread Priority').selectOption('')
  await inspector.getByLabel('log level').fill('3')
  await ann.application.logged('Stored new logging config', 1, 'renderer.log')
  await ann.input.xdotool('windowsize', await ann.input.xdotool('search', '--name', 'Orvelle Inspector'), 1000, 700)
  await expect.poll(() => stored(inspector, 'orvelle:inspector')).toContain('{"x":1000,"y":700}')

  await button(inspector.getByRole('form', { name: 'Open WebRTC Debugger' }), 'Submit').click()
  const addresses = () =>
    inspector
      .context()
      .pages()
      .map((page) => page.url())
  await expect.poll(addresses).toContain('chrome://webrtc-internals/')

  await inspector.getByLabel('Version').fill('1.2.3')
  await button(inspector, 'Fetch Release Notes').click()
  await ann.mainMenu.getByRole('heading', { name: 'Old news' }).waitFor()

  const restarted = await ann.restart({ args: ['--use-fake-device-for-media-stream'] })
  const reopened = await restarted.application.page('inspector')
  await expect.poll(() => reopened.evaluate(() => [innerWidth, innerHeight])).toEqual([1000, 700])
  for (const name of [...ticked, 'Toggle network logging']) {
    await reopened.getByRole('checkbox', { name, checked: true }).waitFor({ state: 'attached' })
  }
  expect(await reopened.getByLabel('Thread Priority').inputValue()).toBe('Highest')
  await expect.poll(() => reopened.getByLabel('log level').inputValue()).toBe('3')

  await restarted.mainMenu.getByLabel('Profile menu').waitFor()
  await reopened.getByLabel('Apply invite').fill(`orvelle://invite/Kitchen/${invite}`)
  await reopened.getByLabel('Apply invite').press('Enter')
  await restarted.input.dismiss('Orvelle invite')
  await (await restarted.application.page('gallery')).getByRole('heading', { name: 'Kitchen' }).waitFor()
})
