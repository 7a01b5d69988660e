// @vitest-environment jsdom
import { enableAutoUnmount, mount, type VueWrapper } from '@vue/test-utils'
import { createPinia } from 'pinia'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { useTicTacToe } from './store.ts'
import Tutorial from './Tutorial.vue'

/** Every call to another process: its address or progress action if it has one, else its name. */
const calls = vi.hoisted((): string[] => [])

vi.mock('./clients.ts', () => {
  const record = (name: string) => (argument?: string | { action: string }) =>
    calls.push(typeof argument === 'object' ? argument.action : (argument ?? name))
  const client = () => new Proxy({}, { get: (_target, name: string) => record(name) })
  return { gallery: client, mainMenu: client, frontend: client, openExternal: record('openExternal') }
})
vi.mock('@orvelle/lib-ipc/rpc/register-proxy.ts', () => ({ registerProxy: () => () => {} }))
vi.mock('@orvelle/lib-ipc/settings/installation.ts', () => ({
  installation: () => ({ settings: { websiteUrl: 'https://site.example/', supportUrl: 'http://plain.example' } }),
}))

const botMoveMs = 700 + 600
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)
let page: VueWrapper
let store: ReturnType<typeof useTicTacToe>

enableAutoUnmount(afterEach)

beforeEach(() => {
  vi.useFakeTimers()
  // Vexa opens at the top right, never blocks, and takes the first free cell unless she can win.
  vi.spyOn(Math, 'random').mockReturnValue(0)
  calls.length = 0
  page = mount(Tutorial, { attachTo: document.body, global: { plugins: [createPinia()] } })
  store = useTicTacToe()
  return () => vi.useRealTimers()
})

const pieces = () => store.game.board.map((row) => row.map((piece) => piece ?? '.').join('')).join(' ')
const texts = () => page.findAll('main :is(h1, p)').map((element) => element.text().replaceAll('\n', ' '))
const press = (label: string) =>
  page
    .findAll('button')
    .find((button) => button.text() === label)!
    .trigger('click')

async function start() {
  store.onUserShared()
  await pass(4000)
  store.startGame()
  await pass(750 + botMoveMs)
}

async function play(...cells: string[]) {
  for (const cell of cells) {
    await page.get(`[id="${cell}"]`).trigger('click')
    await pass(botMoveMs)
  }
}

test('the texts come in stages, and the sharing instructions never return', async () => {
  expect(page.text()).toContain('Welcome to Orvelle!')
  store.onUserShared()
  await pass(1999)
  expect(texts()).toEqual(['Great job!'])
  store.onUserUnshared()
  await pass(2001)
  expect(page.text()).not.toContain('Welcome to Orvelle!')
  expect(texts().slice(1)).toEqual([expect.stringContaining('co-edit this window'), "Let's play Tic Tac Toe together!"])

  await start()
  expect(texts().at(-1)).toBe('Your turn!')
  await play('1-1')
  await pass(2000)
  expect(texts()).toEqual(['Feel free to keep playing', 'Your turn!'])
  await pass(3000)
  expect(texts().slice(1)).toEqual([expect.stringContaining('it’s best'), 'Invite your team to join you on Orvelle!'])
})

test.each([
  ['onUserWonOnboardingGame', ['0-1', '1-1', '2-1']],
  ['onBotWonOnboardingGame', ['2-0', '2-1']],
  ['onOnboardingGameDraw', ['1-1', '0-1', '2-0', '2-2']],
])('a game ends in one %s, and can be played again', async (result, cells) => {
  await start()
  // The last click comes after the end. Another turn would take Vexa's answer to the result away.
  await play(...cells, cells.at(-1)!)
  expect(calls).toEqual([...cells.map(() => 'onTicTacToeTurnTaken'), result])

  await pass(2000)
  await press('Play Again')
  expect([pieces(), store.botMousePosition]).toEqual(['... ... ...', { x: 600, y: 400 }])
  await pass(600 + botMoveMs)
  expect(pieces()).toBe('..O ... ...')
})

test('the game rests while the window is not shared, but a move under way lands', async () => {
  await start()
  await page.get('[id="1-1"]').trigger('click')
  store.onUserUnshared()
  await play('2-2', '2-2')
  expect([pieces(), calls]).toEqual(['O.O .X. ...', ['onTicTacToeTurnTaken']])
  expect(page.text()).not.toContain('Vexa from Orvelle')
  store.onUserShared()
  await play('0-1')
  expect(pieces()).toBe('OXO OX. ...')
})

test('a game that ended while the window was not shared can be played again', async () => {
  await start()
  await play('2-0')
  await page.get('[id="2-1"]').trigger('click')
  store.onUserUnshared()
  await pass(botMoveMs + 3000)
  await press('Play Again')
  await pass(750 + botMoveMs)
  expect(pieces()).toBe('..O ... ...')
})

test("a teammate takes Vexa's place, also in a window that was never shared", async () => {
  store.startTwoPlayerMode()
  await pass(3000)
  store.onBotLeft()
  await pass(0)
  expect(page.text()).not.toMatch(/Welcome to Orvelle|Vexa from Orvelle/)
  store.onUserShared()
  await play('1-1', '0-0')
  expect([pieces(), store.isBotMouseVisible]).toEqual(['X.. .O. ...', false])
  expect(calls.filter((call) => call.startsWith('session/'))).toEqual([
    'session/twoPlayerEnabled',
    'session/twoPlayerTurnTaken',
  ])
})

test('the links open https addresses only, and the invitation ends the tutorial', async () => {
  await start()
  await play('2-0', '2-1')
  await pass(3000)
  calls.length = 0
  for (const label of ['Team Meetings', 'Security', 'Feedback', 'Invite Your Team']) await press(label)
  expect(calls).toEqual([
    'session/openedUseCase',
    'https://site.example/remote-hybrid-teams',
    'https://site.example/security',
    'openInviteYourTeam',
    'closeOnboardingGame',
  ])
})
