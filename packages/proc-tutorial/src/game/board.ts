export type Piece = 'X' | 'O'
export type Board = readonly (readonly (Piece | null)[])[]
export type BoardPosition = readonly [row: number, column: number]

const indexes = [0, 1, 2]

/** In row-major order. */
export const positions = indexes.flatMap((row) => indexes.map((column): BoardPosition => [row, column]))

const lines = [
  ...indexes.map((index) => positions.filter(([row]) => row === index)),
  ...indexes.map((index) => positions.filter(([, column]) => column === index)),
  positions.filter(([row, column]) => row === column),
  positions.filter(([row, column]) => row + column === 2),
]

export const emptyBoard: Board = indexes.map(() => indexes.map(() => null))

/** Null for an empty cell, undefined for a position off the board. */
export const pieceAt = (board: Board, [row, column]: BoardPosition) => board[row]?.[column]

export const withPiece = (board: Board, [row, column]: BoardPosition, piece: Piece): Board =>
  board.with(row, board[row]!.with(column, piece))

export const legalMoves = (board: Board) => positions.filter((position) => pieceAt(board, position) === null)

export const hasCompleteLine = (board: Board) =>
  lines.some((line) => ['X', 'O'].some((piece) => line.every((position) => pieceAt(board, position) === piece)))

export const isCompleteBoard = (board: Board) => hasCompleteLine(board) || legalMoves(board).length === 0
