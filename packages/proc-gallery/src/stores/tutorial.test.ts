// @vitest-environment jsdom
import type { LocalAppSettings } from '@orvelle/lib-ipc/contracts/types/preferences.ts'
import type { SurfaceType } from '@orvelle/lib-ipc/contracts/types/surfaces.ts'
import { enableAutoUnmount, mount, type VueWrapper } from '@vue/test-utils'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { frontend, mainMenu, makeUser, ticTacToe, windows } from '../testing/fakes.ts'
import BotUser from '../tiles/BotUser.vue'
import { useMembers } from './members.ts'
import { useRoom } from './room.ts'
import { useStay } from './stay.ts'
import { useTooltips } from './tooltips.ts'
import { useTutorial } from './tutorial.ts'

const ids = { wid: 70, bwid: 7 }
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)
let tutorial: ReturnType<typeof useTutorial>
let tile: VueWrapper
let gameWindow: PromiseWithResolvers<void>

enableAutoUnmount(afterEach)

beforeEach(async () => {
  vi.useFakeTimers()
  frontend.openOnboardingGame.mockResolvedValue(ids)
  gameWindow = Promise.withResolvers()
  windows.onClosed.mockReturnValue(gameWindow.promise)
  tutorial = useTutorial()
  tutorial.offerTutorial()
  await pass(3000)
  tile = mount(BotUser, { global: { stubs: { Tooltip: { template: '<div><slot /></div>' } } } })
  return () => vi.useRealTimers()
})

const playing = () =>
  tile
    .findAll('video')[0]
    ?.attributes('src')
    ?.match(/([\w-]+)\.mp4/)?.[1]
const buttons = () => tile.findAll('.step').map((button) => button.text())
const endVideo = () => tile.get('video').trigger('ended')
const share = (...shares: [number, SurfaceType][]) =>
  tutorial.onLocalSharedWindowsChangedDuringOnboarding(new Map(shares.map(([wid, type]) => [wid, { wid, type }])))

function addTeammate() {
  useMembers().remoteUsers = [makeUser('bob')]
  tutorial.maybeNotifyTicTacToeRemoteUserJoined()
}

/** Ends a second before the tutorial window opens. */
async function greet() {
  await tile.get('.step').trigger('click')
  await pass(1000)
  expect(playing()).toBe('greeting')
  await endVideo()
  expect(buttons()).toEqual(['Next'])
  await tile.get('.step').trigger('click')
  await pass(1000)
  expect(playing()).toBe('before-game-opens')
}

async function expectAfter(step: () => void, video: string | undefined) {
  step()
  await pass(1000)
  expect(playing()).toBe(video)
}

test('Vexa leads from the greeting through a win, a loss and a draw', async () => {
  await greet()
  await pass(1000)
  await expectAfter(() => share([1, 'window']), 'before-game-opens')
  await expectAfter(() => share([ids.wid, 'window']), 'after-share-window')
  expect(mainMenu.onUserFinishedSessionOnboarding).toHaveBeenCalledOnce()
  expect(ticTacToe.startGame).not.toHaveBeenCalled()
  await endVideo()
  expect(ticTacToe.startGame).toHaveBeenCalledOnce()

  await expectAfter(tutorial.onTicTacToeTurnTaken, 'after-first-turn')
  await expectAfter(share, undefined)
  expect(ticTacToe.onUserUnshared).toHaveBeenCalledOnce()
  await expectAfter(() => share([ids.wid, 'window']), 'after-first-turn')
  await expectAfter(tutorial.onTicTacToeTurnTaken, undefined)
  await expectAfter(tutorial.onUserWonOnboardingGame, 'won-game')
  // Another game drops the result, and the same one is played again.
  await expectAfter(tutorial.onTicTacToeTurnTaken, undefined)
  await expectAfter(tutorial.onUserWonOnboardingGame, 'won-game')
  await expectAfter(tutorial.onBotWonOnboardingGame, 'lost-game')
  await expectAfter(tutorial.onOnboardingGameDraw, 'draw')
  expect(frontend.openOnboardingConfetti.mock.calls).toEqual([[true], [true], [false]])

  await endVideo()
  expect(buttons()).toEqual(['End Tutorial'])
  useRoom().localAppSettings = { hasSeenOnboardingTooltips: false } as LocalAppSettings
  mainMenu.trackOnboardingProgress.mockClear()
  await tile.get('.step').trigger('click')
  await pass(1000)
  expect(frontend.closeOnboardingGame).toHaveBeenCalledOnce()
  expect(tutorial.onboardingManager.isActive).toBe(false)
  expect([useTooltips().onboardingTooltipLabel, document.body.className]).toEqual(['remote-user-joined', 'highlight'])
  const steps = mainMenu.trackOnboardingProgress.mock.calls.map(([{ action }]) => action)
  expect(steps).toEqual(['session/userAborted', 'session/gameClosed'])
})

test('the tutorial ends when its window closes by itself', async () => {
  await greet()
  await pass(1000)
  gameWindow.resolve()
  await pass(0)
  expect(tutorial.onboardingManager).toMatchObject({ isGameWindowOpen: false, isActive: false })
})

test('a video that cannot be played does not hold up the tutorial', async () => {
  await expectAfter(tutorial.startOnboarding, 'greeting')
  await tile.get('video').trigger('error')
  expect(buttons()).toEqual(['Next'])
})

test('a shared display counts as the tutorial window, but only once that is open', async () => {
  useMembers().localUser.screenShareEnabled = 'all'
  share([0, 'display'])
  tutorial.checkWholeDisplayShared()
  await greet()
  await pass(2000)
  await expectAfter(() => share([0, 'display']), 'after-share-window')
  expect(ticTacToe.onUserShared).toHaveBeenCalledOnce()
  expect(ticTacToe.onUserUnshared).not.toHaveBeenCalled()
})

test.each([
  ['the tile has gone', () => tile.unmount()],
  ['a leave has begun', () => useStay().scope.end()],
  ['a teammate has arrived', addTeammate],
])('the tutorial window stays closed when %s', async (_name, interrupt) => {
  await greet()
  interrupt()
  await pass(5000)
  expect(frontend.openOnboardingGame).not.toHaveBeenCalled()
})

test.each([
  ['is open', 1000],
  ['is being made', 0],
])("a teammate who arrives when the tutorial window %s takes Vexa's place", async (_name, arrivalMs) => {
  frontend.openOnboardingGame.mockImplementation(() => new Promise((open) => setTimeout(open, 500, ids)))
  await greet()
  await pass(1000 + arrivalMs)
  addTeammate()
  await pass(2999)
  expect(ticTacToe.startTwoPlayerMode).toHaveBeenCalledOnce()
  expect(tile.get('video').element.muted).toBe(true)
  expect(ticTacToe.onBotLeft).not.toHaveBeenCalled()
  await pass(1)
  expect(ticTacToe.onBotLeft).toHaveBeenCalledOnce()
  expect(tutorial.onboardingManager.isActive).toBe(false)
})

test('the tutorial is not offered to a user who has company', async () => {
  tutorial.$reset()
  tutorial.offerTutorial()
  useMembers().remoteUsers = [makeUser('bob')]
  await pass(3000)
  expect(tutorial.onboardingManager.isActive).toBe(false)
})
