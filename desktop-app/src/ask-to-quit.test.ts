import { beforeEach, expect, test, vi } from 'vitest'
import { askToQuit, askToRestart } from './ask-to-quit.ts'

const { state, calls, shell } = vi.hoisted(() => {
  const state = { isQuitting: false, isTerminalOpen: true }
  const calls: string[] = []
  const app = { quit: () => calls.push('quit'), relaunch: () => calls.push('relaunch') }
  return { state, calls, shell: { app, dialog: { showMessageBox: vi.fn() } } }
})
vi.mock('@orvelle/shell/electron.ts', () => shell)
vi.mock('./is-quitting.ts', () => ({ isQuitting: () => state.isQuitting }))
vi.mock('./terminal/serve-shell.ts', () => ({ isTerminalOpen: () => state.isTerminalOpen }))
const { showMessageBox } = shell.dialog

beforeEach(() => {
  Object.assign(state, { isQuitting: false, isTerminalOpen: true })
  calls.length = 0
  showMessageBox.mockReset()
})

test.each([
  ['a terminal is open, and the user agrees', {}, 0, ['relaunch', 'quit'], 1],
  ['a terminal is open, and the user cancels', {}, 1, [], 1],
  ['no terminal is open', { isTerminalOpen: false }, 1, ['relaunch', 'quit'], 0],
  ['a quit that hangs is asked for again', { isQuitting: true }, 1, ['relaunch', 'quit'], 0],
])('when %s', async (_when, now, response, expected, questions) => {
  Object.assign(state, now)
  showMessageBox.mockResolvedValue({ response })
  await askToRestart()
  expect(calls).toEqual(expected)
  expect(showMessageBox).toHaveBeenCalledTimes(questions)
})

test('a second request asks again in place of the first, and the application quits once', async () => {
  showMessageBox.mockImplementationOnce(({ signal }: { signal: AbortSignal }) => {
    return new Promise((resolve) => signal.addEventListener('abort', () => resolve({ response: 1 })))
  })
  showMessageBox.mockResolvedValueOnce({ response: 0 })
  await Promise.all([askToQuit(), askToQuit()])
  expect(calls).toEqual(['quit'])
})
