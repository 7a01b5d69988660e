import type { BoardPosition } from '../game/board.ts'

/** The id of the cell's element, such as "0-2". */
export const cellId = (position: BoardPosition) => position.join('-')
