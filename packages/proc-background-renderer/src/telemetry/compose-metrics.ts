import type { Scope } from '@orvelle/lib-base/scope.ts'
import { once } from 'es-toolkit'
import { machine, native } from '../clients.ts'
import type { RemoteConfigService } from '../cloud/configuration/remote-config-service.ts'
import { callAuthenticatedCloudFunction as post } from '../cloud/functions/cloud-functions.ts'
import type { WindowReader } from '../sharing/window-reader.ts'
import { AppTrackingService } from './app-tracking-service.ts'
import { MetricsService } from './metrics-service.ts'
import type { MeasuredSession } from './metrics.ts'
import { RtcStats } from './rtc-stats.ts'
import type { TolvaneService } from './tolvane-service.ts'

interface MetricsSurroundings {
  logIntake: Pick<TolvaneService, 'sendMetric' | 'setOrvelleId' | 'unsetOrvelleId'>
  configuration: Pick<RemoteConfigService, 'getRemoteConfigBool'>
  reader: Pick<WindowReader, 'read' | 'windowData'>
}

export type MetricSteps = ReturnType<typeof composeMetrics>['steps']

/** Creates the modules that measure a session. The session waits for none of their steps. */
export function composeMetrics({ logIntake, configuration, reader }: MetricsSurroundings) {
  const metrics = new MetricsService({ post, machine, native })
  const rtcStats = new RtcStats(post, () => metrics.session)
  const appTracking = new AppTrackingService({
    metrics,
    readWindows: () => reader.read().then(() => reader.windowData),
    isAnonymous: once(() => configuration.getRemoteConfigBool('anonymousAppTracking')),
  })

  const steps = {
    begin(session: MeasuredSession & { scope: Scope }): void {
      logIntake.setOrvelleId(session.orvelle.id)
      metrics.start(session.scope, session)
      appTracking.start(session.scope)
    },
    connecting: () => logIntake.sendMetric('ConferenceConnection', { stage: 'connecting' }),
    connected: () => metrics.logInitialMachineState(),
    joined: (time: Date) => metrics.setStartTime(time.getTime()),
    interrupted: () => logIntake.sendMetric('ConferenceConnection', { stage: 'failed', reason: 'none' }),
    left: () => logIntake.unsetOrvelleId(),
  }
  return { metrics, rtcStats, appTracking, steps }
}
