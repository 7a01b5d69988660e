/** One line of a benchmark: a value, and the same measured on something simple in the same run. */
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

const median = (times: readonly number[]) => times.toSorted((a, b) => a - b)[times.length >> 1]!
