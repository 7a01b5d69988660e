/** One line of a benchmark: a value, the same measured on something simple, and how many times that it is. */
export interface Figure {
  name: string
  value: number
  unit: string
  baseline: number
  ratio: number
}

export function figure(name: string, times: readonly number[], bareTimes: readonly number[]): Figure {
  const [value, baseline] = [median(times), median(bareTimes)]
  return { name, value, unit: 'ms', baseline, ratio: value / baseline }
}

const median = (times: readonly number[]) => times.toSorted((a, b) => a - b)[times.length >> 1]!
