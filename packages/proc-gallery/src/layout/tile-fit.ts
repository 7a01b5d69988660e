import type { Size } from '@orvelle/lib-ipc/contracts/types/geometry.ts'

/** Tiles are sized so that `count` columns fill the grid's width, or `count` rows its height. */
export interface TileFit {
  by: 'cols' | 'rows'
  count: number
}

const aspectRatio = 16 / 9
const minTileWidth = 144
const gap = 8

const penalty = { perHiddenPixel: 10, tooSmall: 10_000_000, tooWide: 100_000_000 }

/** The fit that wastes the least of the grid without making tiles too small or pushing them out of sight. */
export function bestFit(grid: Size, tileCount: number): TileFit {
  if (grid.width === 0) return { by: 'cols', count: Math.ceil(Math.sqrt(tileCount)) }
  let best: TileFit = { by: 'cols', count: 1 }
  if (grid.width < minTileWidth) return best

  let lowestCost = penalty.tooSmall
  for (let count = 1; count <= tileCount + 2; count++) {
    for (const by of ['cols', 'rows'] as const) {
      const cost = costOf({ by, count }, grid, tileCount)
      if (cost >= lowestCost) continue
      lowestCost = cost
      best = { by, count }
    }
  }
  return best
}

function costOf({ by, count }: TileFit, grid: Size, tileCount: number): number {
  const length = ((by === 'cols' ? grid.width : grid.height) - gap * (count - 1)) / count
  const [tileWidth, tileHeight] = by === 'cols' ? [length, length / aspectRatio] : [length * aspectRatio, length]
  const columns = by === 'cols' ? Math.min(count, tileCount) : Math.floor((grid.width + gap) / (tileWidth + gap))
  if (length <= 0 || columns === 0) return Infinity

  const usedWidth = spanOf(columns, tileWidth)
  const usedHeight = spanOf(Math.ceil(tileCount / columns), tileHeight)
  let cost = grid.width * grid.height - usedWidth * Math.min(usedHeight, grid.height)
  if (usedHeight > grid.height) cost += penalty.perHiddenPixel * grid.width * (usedHeight - grid.height)
  if (tileWidth < minTileWidth && tileHeight <= grid.height) cost += penalty.tooSmall
  // A row that fills the grid exactly must not count as too wide because of a rounding error.
  if (usedWidth > grid.width + 1e-6) cost += penalty.tooWide
  return cost
}

const spanOf = (count: number, length: number) => count * length + gap * (count - 1)
