import { expect, test, vi } from 'vitest'
import type { Board, BoardPosition, Piece } from './board.ts'
import { pickBotMove } from './bot.ts'
import { TicTacToeGame } from './tic-tac-toe-game.ts'

const positionOf = (cell: string): BoardPosition => [Number(cell[0]), Number(cell[1])]
const boardOf = (rows: string): Board =>
  rows.split(' ').map((row) => [...row].map((cell) => (cell === '.' ? null : (cell as Piece))))

test.each([
  ['an occupied cell and one off the board are refused', '00 00 30 11', 'O.. .X. ...', null],
  ['a row wins, and ends the game', '00 10 01 11 02 12', 'OOO XX. ...', 'Vexa'],
  ['a column wins', '00 01 02 11 10 21', 'OXO OX. .X.', 'You'],
  ['a diagonal wins', '00 02 01 11 10 20', 'OOX OX. X..', 'You'],
  ['a line made by the last move is no draw', '00 01 02 10 11 20 21 12 22', 'OXO XOX XOO', 'Vexa'],
  ['a full board without a line is a draw', '02 11 00 01 10 20 12 22 21', 'OXO OXO XOX', 'Draw'],
])('two players: %s', (_name, clicks, board, winner) => {
  const game = new TicTacToeGame('two-player')
  for (const cell of clicks.split(' ')) game.makeUserMove(positionOf(cell))
  expect([game.board, game.winner, game.isComplete]).toEqual([boardOf(board), winner, winner !== null])
})

test('against the bot, each side moves only in its own turn', () => {
  const game = new TicTacToeGame()
  game.makeUserMove([1, 1])
  game.makeBotMove([0, 0])
  game.makeBotMove([0, 1])
  game.makeUserMove([2, 2])
  expect([game.board, game.turnNumber, game.activePlayer]).toEqual([boardOf('O.. ... ..X'), 3, 'Vexa'])
})

test.each([
  ['opens at the top left', '... ... ...', [0.6], '00'],
  ['opens at the top right', '... ... ...', [0.5], '02'],
  ['wins before she blocks', 'XX. OO. ...', [], '12'],
  ['takes the earlier of two wins', 'OO. X.X .XO', [], '02'],
  ['blocks', 'O.. ..O XX.', [0.41], '22'],
  ['overlooks a threat', 'O.. ..O XX.', [0.4, 0.5], '10'],
])('the bot %s', (_name, board, draws, move) => {
  const random = vi.spyOn(Math, 'random')
  for (const draw of draws) random.mockReturnValueOnce(draw)
  expect(pickBotMove(boardOf(board))).toEqual(positionOf(move))
})
