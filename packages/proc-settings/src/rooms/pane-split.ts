export type PaneSplit = [upperPercent: number, lowerPercent: number]

const smallestUpperPx = 91
const smallestLowerPx = 95

/** The split with the border as near to `y` as both panes allow. */
export function splitAt(y: number, height: number): PaneSplit {
  const upper = Math.max(0, Math.min(Math.max(y, smallestUpperPx), height - smallestLowerPx))
  const percent = (upper / height) * 100
  return [percent, 100 - percent]
}
