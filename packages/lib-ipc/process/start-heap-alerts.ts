import { isRendererProcess } from './platform.ts'

const intervalMs = 60_000
const thresholdsKb = [250_000, 500_000, 1_000_000, 1_500_000]

/** Reports each threshold that this process's heap exceeds once, with at most one report a minute. */
export function startHeapAlerts(processName: string, report: (text: string) => void): void {
  const left = [...thresholdsKb]
  const timer = setInterval(() => {
    const { sizeKb, statistics } = readHeap()
    if (sizeKb <= left[0]!) return
    const text = `MEMORY USAGE: ${processName} heap exceeded ${left.shift()} memory threshold`
    if (left.length === 0) clearInterval(timer)
    console.warn(`${text}, current ${JSON.stringify(statistics)}`)
    try {
      report(text)
    } catch (error) {
      console.error('Memory stats alert failed', error)
    }
  }, intervalMs)
}

function readHeap(): { sizeKb: number; statistics: object } {
  if (isRendererProcess) {
    const { memory } = performance as unknown as { memory: Record<string, number> }
    const { usedJSHeapSize, totalJSHeapSize, jsHeapSizeLimit } = memory
    return { sizeKb: totalJSHeapSize! / 1024, statistics: { usedJSHeapSize, totalJSHeapSize, jsHeapSizeLimit } }
  }
  const statistics = process.getBuiltinModule('node:v8').getHeapStatistics()
  return { sizeKb: statistics.total_heap_size / 1024, statistics }
}
