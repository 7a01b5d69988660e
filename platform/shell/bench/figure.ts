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

export const medianTime = (name: string, times: readonly number[], bareTimes: readonly number[]): Figure =>
  figure(name, median(times), 'ms', median(bareTimes))

export const median = (times: readonly number[]) => times.toSorted((a, b) => a - b)[times.length >> 1]!
