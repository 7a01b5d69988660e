/** One line of a benchmark's table; `baseline` is the same measured on something simple in the same run. */
export interface BenchRow {
  name: string
  value: number
  unit: string
  baseline: number
  ratio: number
}

export function benchRow(name: string, value: number, unit: string, baseline: number): BenchRow {
  return { name, value, unit, baseline, ratio: value === baseline ? 1 : value / baseline }
}
