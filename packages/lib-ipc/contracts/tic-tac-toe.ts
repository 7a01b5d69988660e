import { defineService } from '../rpc/service-descriptor.ts'
import { windowHosted } from '../rpc/window-hosted.ts'

/** The session window reports the session's progress to the tutorial's window. */
export interface TicTacToe {
  onUserShared(): Promise<void>
  onUserUnshared(): Promise<void>
  startGame(): Promise<void>
  startTwoPlayerMode(): Promise<void>
  onBotLeft(): Promise<void>
}

export const ticTacToe = defineService<TicTacToe>('tic-tac-toe', {
  onUserShared: 'function',
  onUserUnshared: 'function',
  startGame: 'function',
  startTwoPlayerMode: 'function',
  onBotLeft: 'function',
})

export const ticTacToeClient = windowHosted(ticTacToe, 'tic-tac-toe', { timeoutMs: 30_000 })
