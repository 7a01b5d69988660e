import type { TicTacToeGame } from './game/tic-tac-toe-game.ts'
import type { Stages } from './stages.ts'

/** The text beside the board, with its line breaks. */
export function instructionFor(
  { game, gameNumber }: { game: TicTacToeGame; gameNumber: number },
  { showInstructionColumn, showInviteYourTeam }: Stages,
): { text: string; isLarge?: boolean } | undefined {
  if (!showInstructionColumn) return undefined
  if (gameNumber > 0 || showInviteYourTeam) return { text: 'Invite your\nteam to join\nyou on\nOrvelle!' }
  if (game.turnNumber === 1) return { text: "Let's play\nTic Tac Toe\ntogether!" }
  if (game.isComplete) return { text: 'Game Over' }
  if (game.gameMode === 'two-player') return undefined
  return { text: game.activePlayer === 'You' ? 'Your\nturn!' : "Vexa's\nturn", isLarge: true }
}
