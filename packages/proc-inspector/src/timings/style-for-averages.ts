import type { TimingReportRow } from '@orvelle/lib-ipc/timings/timings-recorder.ts'
import { clamp } from 'es-toolkit'

/** Red while a request is getting slower, green while it is getting faster; the colour fades as the row ages. */
export function styleForAverages(
  { ma1, ma2, lastChanged }: Pick<TimingReportRow, 'ma1' | 'ma2' | 'lastChanged'>,
  now: number,
) {
  const gain = ma2 - ma1
  const change = Math.abs(gain) / ma1
  const ageSeconds = (now - lastChanged) / 1000
  if (Math.abs(gain) < 3 || change < 0.1 || ageSeconds > 60) return undefined

  const strength = ageSeconds > 10 ? change * (1 - ageSeconds / 50) : change
  const lightness = clamp(100 - 40 * strength, 60, 100).toFixed(0)
  // The background is light in both themes.
  return { background: `hsl(${gain < 0 ? 0 : 100}, 100%, ${lightness}%)`, color: 'var(--primary-100)' }
}
