import type { TutorialGameMode } from '@orvelle/lib-ipc/contracts/types/onboarding.ts'
import {
  type BoardPosition,
  emptyBoard,
  hasCompleteLine,
  isCompleteBoard,
  legalMoves,
  pieceAt,
  positions,
  withPiece,
} from './board.ts'

/** "Vexa" plays "O" and moves first. In two-player mode the names only stand for the two sides. */
type Player = 'Vexa' | 'You'

/** One game. A move that the rules don't allow changes nothing. */
export class TicTacToeGame {
  board = emptyBoard
  gameMode: TutorialGameMode

  constructor(gameMode: TutorialGameMode = 'single-player') {
    this.gameMode = gameMode
  }

  /** The number of the next move, from 1. */
  get turnNumber(): number {
    return positions.length - legalMoves(this.board).length + 1
  }

  /** The turn passes after the last move too. */
  get activePlayer(): Player {
    return this.turnNumber % 2 === 1 ? 'Vexa' : 'You'
  }

  get isComplete(): boolean {
    return isCompleteBoard(this.board)
  }

  get winner(): Player | 'Draw' | null {
    if (hasCompleteLine(this.board)) return this.activePlayer === 'Vexa' ? 'You' : 'Vexa'
    return this.isComplete ? 'Draw' : null
  }

  enableTwoPlayer(): void {
    this.gameMode = 'two-player'
  }

  /** A click on the board. In two-player mode it moves for whichever side has the turn. */
  makeUserMove(position: BoardPosition): void {
    if (this.gameMode === 'two-player' || this.activePlayer === 'You') this.makeMove(position)
  }

  makeBotMove(position: BoardPosition): void {
    if (this.activePlayer === 'Vexa') this.makeMove(position)
  }

  makeMove(position: BoardPosition): void {
    if (this.isComplete || pieceAt(this.board, position) !== null) return
    this.board = withPiece(this.board, position, this.activePlayer === 'Vexa' ? 'O' : 'X')
  }
}
