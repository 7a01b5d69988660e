import type { Scope } from '@orvelle/lib-base/scope.ts'
import { throttle } from 'es-toolkit/compat'
import { useQuality } from './stores/quality.ts'

const checkIntervalMs = 1000
const logIntervalMs = 5000

/** Writes the call's quality figures to the console for as long as the quality is bad, and once after. */
export function logBadQuality(scope: Scope): void {
  const quality = useQuality()
  const log = throttle(() => {
    console.log('Call quality descriptor', JSON.stringify(quality.callQualityDescriptor))
  }, logIntervalMs)
  scope.add(log.cancel)
  scope.every(checkIntervalMs, () => {
    if (quality.isCallQualityBad) log()
  })
}
