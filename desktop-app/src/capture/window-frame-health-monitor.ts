import { errorTrackingKey } from '@orvelle/lib-ipc/logging/log-record.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'

const logger = rootLogger.namespace('window-video-renderer')
const checkIntervalMs = 1000
const checksThatNudge = [1, 3]
const lastCheck = 8

interface Watched {
  remoteWindowId: number
  /** The sharer's endpoint id. */
  jitsiId: string
  onStreamStarted(): void
  onStreamDelayed(): void
  onStreamFailed(): void
}

/** Sees to it that a pair window gets pictures: asks for them again, and in the end tells the sharer. */
export class WindowFrameHealthMonitor {
  readonly #watched: Watched
  #healthCheckTimer: NodeJS.Timeout | undefined

  constructor(watched: Watched) {
    this.#watched = watched
  }

  /** Begins anew with each renderer that the window gets. */
  monitor(renderer: { getFrameCount(): number }): void {
    this.stopMonitoring()
    this.#scheduleCheck(1, () => renderer.getFrameCount())
  }

  stopMonitoring(): void {
    clearTimeout(this.#healthCheckTimer)
  }

  #scheduleCheck(check: number, countFrames: () => number): void {
    this.#healthCheckTimer = setTimeout(() => {
      const { remoteWindowId, jitsiId, onStreamStarted, onStreamDelayed, onStreamFailed } = this.#watched
      const frameCount = countFrames()
      // A single frame is no running video.
      if (frameCount > 1) {
        logger.info('Remote window started rendering frames.', { check, remoteWindowId, jitsiId, frameCount })
        return onStreamStarted()
      }
      if (checksThatNudge.includes(check)) onStreamDelayed()
      if (check < lastCheck) return this.#scheduleCheck(check + 1, countFrames)
      const text = 'Window frame rendering delayed: 8s late'
      logger.error(text, { remoteWindowId, jitsiId, [errorTrackingKey]: new Error(text) })
      onStreamFailed()
    }, checkIntervalMs)
  }
}
