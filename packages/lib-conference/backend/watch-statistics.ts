import type { BackendRole } from '@orvelle/lib-ipc/contracts/types/conference.ts'
import { reportMessage } from '@orvelle/lib-ipc/logging/error-report-client.ts'
import type { LocalStatistics } from '../library/conference-library.ts'

/** Returns a statistics listener that reports the codecs in use and, once, a low connection quality. */
export function watchStatistics(
  role: BackendRole,
  onCodec: (use: { avJid: string; codec: string }) => void,
): (statistics: LocalStatistics) => void {
  let sentConnectonQualityAlarm = false
  return ({ codec = {}, connectionQuality, packetLoss, jvbRTT, serverRegion }) => {
    for (const [avJid, streams] of Object.entries(codec)) {
      for (const { video } of Object.values(streams)) if (video) onCodec({ avJid, codec: video })
    }
    if (sentConnectonQualityAlarm || !packetLoss || connectionQuality >= 50) return
    sentConnectonQualityAlarm = true
    reportMessage(`${role} connection quality < 50 / 100`, {
      connectionQuality: String(connectionQuality),
      jvbRTT: String(jvbRTT),
      serverRegion: String(serverRegion),
      packetLoss: JSON.stringify(packetLoss),
    })
  }
}
