import { expect, test, vi } from 'vitest'
import { startHeapAlerts } from './start-heap-alerts.ts'

test('a large heap is reported once for each threshold, at most once a minute', () => {
  const kilobyte = 1024
  vi.useFakeTimers()
  vi.spyOn(console, 'warn').mockReturnValue()
  const heap = { total_heap_size: 600_000 * kilobyte } as ReturnType<typeof import('node:v8').getHeapStatistics>
  vi.spyOn(process.getBuiltinModule('node:v8'), 'getHeapStatistics').mockReturnValue(heap)
  const report = vi.fn()
  startHeapAlerts('Main Process', report)
  vi.advanceTimersByTime(60_000)
  expect(report.mock.calls).toEqual([['MEMORY USAGE: Main Process heap exceeded 250000 memory threshold']])
  vi.advanceTimersByTime(600_000)
  expect(report).toHaveBeenCalledTimes(2)
  vi.useRealTimers()
})
