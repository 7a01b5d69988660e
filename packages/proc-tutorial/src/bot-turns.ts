import type { Scope } from '@orvelle/lib-base/scope.ts'
import { watch } from 'vue'
import { cellId } from './board/cell-id.ts'
import { pickBotMove } from './game/bot.ts'
import { useTicTacToe } from './store.ts'

const resumeDelayMs = 750
const retryDelayMs = 600

/** Asks the store for Vexa's move whenever she has the turn, and aims her cursor at the cell on the screen. */
export function playBotTurns(scope: Scope): void {
  const store = useTicTacToe()
  const hasTurn = () => store.isAgainstBot && store.game.activePlayer === 'Vexa' && !store.game.isComplete

  function requestMove() {
    const move = hasTurn() && pickBotMove(store.game.board)
    if (!move) return
    const cell = document.getElementById(cellId(move))?.getBoundingClientRect()
    // After "Play Again" the board is not back yet.
    if (!cell) scope.after(retryDelayMs, requestMove)
    else void store.doBotMove({ move, destination: { x: cell.x + cell.width / 2, y: cell.y + cell.height / 2 } })
  }

  function resume(isActive: boolean) {
    if (isActive && hasTurn()) scope.after(resumeDelayMs, requestMove)
  }

  scope.add(watch(hasTurn, requestMove))
  scope.add(watch(() => store.gameActive, resume))
}
