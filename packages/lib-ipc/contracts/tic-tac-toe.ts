import { type Api, call, service } from '../rpc/service-descriptor.ts'
import { windowHosted } from '../rpc/window-hosted.ts'

/** The session window reports the session's progress to the tutorial's window. */
export const ticTacToe = service('tic-tac-toe', {
  onUserShared: call<() => Promise<void>>(),
  onUserUnshared: call<() => Promise<void>>(),
  startGame: call<() => Promise<void>>(),
  startTwoPlayerMode: call<() => Promise<void>>(),
  onBotLeft: call<() => Promise<void>>(),
})
export type TicTacToe = Api<typeof ticTacToe>

export const ticTacToeClient = windowHosted(ticTacToe, 'tic-tac-toe', { timeoutMs: 30_000 })
