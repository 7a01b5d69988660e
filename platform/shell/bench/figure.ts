/** One result of a benchmark, with a baseline measured in the same run. */
export interface Figure {
  name: string
  value: number
  unit: string
  baseline: number
}

export const figure = (name: string, value: number, unit: string, baseline: number): Figure => ({
  name,
  value,
  unit,
  baseline,
})

export function medianTime(name: string, times: readonly number[], bareTimes: readonly number[]): Figure {
  if (times.length === 0 || bareTimes.length === 0) throw new Error(`Nothing was measured for "${name}"`)
  return figure(name, median(times), 'ms', median(bareTimes))
}

export const median = (times: readonly number[]) => times.toSorted((a, b) => a - b)[times.length >> 1]!
