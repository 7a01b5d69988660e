import type { Scope } from '@orvelle/lib-base/scope.ts'
import { qualityThresholds } from '@orvelle/lib-conference/quality/call-quality-scores.ts'
import type { JitsiFacade } from '@orvelle/lib-ipc/contracts/jitsi-facade.ts'
import { CallQualityService } from '../conference/call-quality-service.ts'
import { MetricsEventTypes, type MetricsService } from '../telemetry/metrics-service.ts'
import type { SessionEvents } from './session-events.ts'

const reportIntervalMs = 60_000

/** Rates the call until the scope ends, and passes each change on to the session API's subscribers. */
export async function monitorCallQuality(
  scope: Scope,
  jitsiBackend: Pick<JitsiFacade, 'subscribeToLocalStats'>,
  events: SessionEvents,
  metrics: Pick<MetricsService, 'addEvent'>,
): Promise<void> {
  const monitor = new CallQualityService({ thresholds: qualityThresholds, jitsiBackend })
  for (const event of ['ANY_PART', 'OVERALL_QUALITY'] as const) {
    scope.on(monitor, event, (quality) => events.emit(event, quality))
  }
  scope.every(
    reportIntervalMs,
    () => void metrics.addEvent(MetricsEventTypes.CALL_QUALITY_EVENT, monitor.qualityDescriptor),
  )
  scope.add(() => monitor.stopMonitoringQuality())
  await monitor.startMonitoringQuality().catch((error: unknown) => {
    if (!scope.hasEnded) throw error // A session window that has crashed never replies.
  })
}
