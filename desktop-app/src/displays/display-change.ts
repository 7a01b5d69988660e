import type { Display, Rectangle } from 'electron'

/** The properties of a display that affect the windows on it. */
export type DisplayFacts = Pick<Display, 'id' | 'bounds' | 'workArea' | 'rotation'>

/** Task bars vary by a few pixels, which is no reason to move windows. */
const workAreaTolerance = 5

const sides = ['x', 'y', 'height', 'width'] as const
const isSame = (a: Rectangle, b: Rectangle) => sides.every((side) => a[side] === b[side])

/** Compares two states of a display; the findings are for the log. */
export function compareDisplays(
  before: DisplayFacts,
  after: DisplayFacts,
  scaleOf: (displayId: number) => number,
): { isChanged: boolean; findings: string[] } {
  const findings: string[] = []
  const changed = (...found: string[]) => ({ isChanged: true, findings: [...findings, ...found] })

  if (!isSame(before.bounds, after.bounds)) return changed('display.bounds changed')
  if (!isSame(before.workArea, after.workArea)) {
    findings.push('display.workArea changed')
    const side = sides.find((side) => Math.abs(before.workArea[side] - after.workArea[side]) > workAreaTolerance)
    if (side) return changed(`workArea.${side} exceeds tolerance`)
    findings.push('workArea change does not exceed allowed tolerance, ignoring')
  }
  if (before.rotation !== after.rotation) return changed('display.rotation changed')
  if (scaleOf(before.id) !== scaleOf(after.id)) return changed('display.scaleFactor changed')
  return { isChanged: false, findings }
}

/** What a display change means for the display that the application is on. */
export type DisplayChangeKind = 'no-display-yet' | 'modified' | 'unmodified' | 'removed' | 'same-under-new-id'

export function classifyDisplayChange<Facts extends DisplayFacts>(
  current: Facts | null,
  present: Facts[],
  isChanged: (before: Facts, after: Facts) => boolean,
): DisplayChangeKind {
  if (!current) return 'no-display-yet'
  const same = present.find(({ id }) => id === current.id)
  if (same) return isChanged(current, same) ? 'modified' : 'unmodified'
  const [only, ...others] = present
  return only && others.length === 0 && !isChanged(current, only) ? 'same-under-new-id' : 'removed'
}
