import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { shownWindow, windowsTitled } from './fixtures/meeting/desktop.ts'
import type { Member } from './fixtures/meeting/member.ts'
import { PairWindow } from './fixtures/meeting/pair-window.ts'
import { sharedTeam } from './fixtures/meeting/shared-team.ts'

const title = 'Orvelle - Tutorial'

/** Both are new users. Each is led through the tutorial once. */
const { members, room } = await sharedTeam(['Ann', 'Bob'], {
  profile: { showTour: true },
  settings: { hasSeenOnboardingTooltips: false, hasSeenBTFTooltip: false },
})
const [ann, bob] = members

const press = ({ input }: Member, page: Page, name: string) =>
  input.click(page.getByRole('button', { name, exact: true }))

const cell = (game: Page, id: string) => game.locator(`[id="${id}"]`)

const expectPieces = (game: Page, count: number) =>
  expect.poll(() => game.locator('.empty-tic-tac-toe-cell').count()).toBe(9 - count)

/** Notes in the page which clips have shown frames. A short one can be over before a busy machine looks for it. */
const noteClips = (session: Page) =>
  session.evaluate(() => {
    const { dataset } = document.body
    const note = ({ src, currentTime, videoWidth }: HTMLVideoElement) => {
      if (currentTime > 0 && videoWidth > 0) dataset.clips = `${dataset.clips ?? ''} ${src}`
    }
    document.addEventListener('timeupdate', ({ target }) => note(target as HTMLVideoElement), true)
  })

const expectClip = (session: Page, name: string) =>
  expect.poll(() => session.evaluate(() => document.body.dataset.clips)).toContain(name)

/** Follows Vexa until the tutorial window is open. */
async function openTutorial(member: Member, session: Page): Promise<Page> {
  await noteClips(session)
  await press(member, session, 'Start Tutorial')
  await expectClip(session, 'greeting')
  await press(member, session, 'Next')
  await shownWindow(member, title)
  const game = await member.application.page('tutorial')
  // Vexa opens at the top right, never blocks, and takes the first free cell unless she can win.
  await game.evaluate(() => void (Math.random = () => 0))
  return game
}

async function play({ input }: Member, game: Page, cells: string[]): Promise<void> {
  for (const [turn, id] of cells.entries()) {
    await expectPieces(game, 2 * turn + 1)
    await input.click(cell(game, id))
  }
}

test('a new user shares the tutorial window, wins, loses and draws against Vexa, and ends the tutorial', async () => {
  const session = await ann.join(room)
  const game = await openTutorial(ann, session)

  await press(ann, session, 'Share windows')
  const dialog = await ann.application.page('window-sharing-dialog')
  await press(ann, dialog, title)
  await ann.input.click(dialog.locator('.submit'))
  await game.getByText('Great job!').waitFor()
  await expectClip(session, 'after-share-window')
  // A click on Vexa's tile brings the game to the front.
  await ann.input.click(session.locator('#sharing-bot-user'))

  for (const [clip, cells, confettiWindows] of [
    ['won-game', ['0-1', '1-1', '2-1'], 1],
    ['lost-game', ['2-0', '2-1'], 1],
    ['draw', ['1-1', '0-1', '2-0', '2-2'], 0],
  ] as const) {
    if (clip !== 'won-game') await press(ann, game, 'Play Again')
    await play(ann, game, [...cells])
    const confetti = () => windowsTitled(ann, 'confetti')
    await Promise.all([expectClip(session, clip), expect.poll(confetti).toHaveLength(confettiWindows)])

    await ann.input.click(game.getByRole('link', { name: 'Pair Programming' }))
    await expect.poll(confetti).toEqual([])
  }

  await expect.poll(ann.openedAddress).toMatch(/^http:.*\/help#pair-programming$/)

  const hint = session.getByText('Choose larger video layout').waitFor() // It stays for seconds only.
  await Promise.all([hint, press(ann, session, 'End Tutorial')])
  await expect.poll(() => windowsTitled(ann, title)).toEqual([])
  await session.locator('#sharing-bot-user').waitFor({ state: 'detached' })
  expect(await ann.person.do(() => services.mainMenu.getUserProfile())).toMatchObject({ showTour: false })
  await ann.leave()
})

test("a teammate takes Vexa's place through the pair window", async () => {
  const session = await bob.join(room)
  const game = await openTutorial(bob, session)
  // The handle comes wherever the pointer is on the window.
  await bob.input.pointAt(game.getByText('Welcome to Orvelle!'))
  await shownWindow(bob, 'Orvelle Tab')
  await press(bob, game, 'Share Window')
  await play(bob, game, ['2-2'])
  await expectPieces(game, 3)

  const company = session.getByText('It looks like you have company.').waitFor()
  const hint = (annsSession: Page) =>
    annsSession.getByText('Click to bring shared windows to the front').filter({ visible: true }).waitFor()
  // Both tooltips stay for seconds only, so a busy machine must not wait for one after the other, or after the join.
  await Promise.all([
    company,
    session.locator('#sharing-bot-user').waitFor({ state: 'detached' }),
    ann.join(room),
    ann.sessionWindow().then(hint),
  ])
  await bob.input.click(cell(game, '0-1'))

  const pair = await PairWindow.find(ann, 'Bob - Orvelle')
  await pair.chooseMode('Control')
  const centre = await cell(game, '1-1').evaluate((element) => {
    const { x, y, width, height } = element.getBoundingClientRect()
    return [(x + width / 2) / innerWidth, (y + height / 2) / innerHeight] as const
  })
  await pair.click(...centre)
  await game.getByLabel('Row 2, column 2: O').waitFor()
  await expectPieces(game, 5)

  await press(bob, game, 'Close')
  await expect.poll(() => windowsTitled(ann, 'Orvelle - Remote Window')).toEqual([])
})
