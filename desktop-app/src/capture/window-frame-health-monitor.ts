import { LogLevel } from '@orvelle/lib-ipc/logging/log-record.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'

const logger = rootLogger.namespace('window-video-renderer')
const checkIntervalMs = 1000
const checksThatRequestFrames = [1, 3]
const checkThatGivesUp = 8

interface Watched {
  remoteWindowId: number
  /** The sharer's endpoint id. */
  jitsiId: string
  onStreamStarted(): void
  onStreamDelayed(): void
  onStreamFailed(): void
}

/** Checks that a pair window receives frames. If it doesn't, requests them again and finally notifies the sharer. */
export class WindowFrameHealthMonitor {
  readonly #watched: Watched
  #healthCheckTimer: NodeJS.Timeout | undefined

  constructor(watched: Watched) {
    this.#watched = watched
  }

  /** Restarts the checks; call it with each new renderer. */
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
      // A single frame doesn't prove that the video is running.
      if (frameCount > 1) {
        logger.info('Remote window started rendering frames.', { check, remoteWindowId, jitsiId, frameCount })
        return onStreamStarted()
      }
      if (checksThatRequestFrames.includes(check)) onStreamDelayed()
      this.#scheduleCheck(check + 1, countFrames) // On a slow machine the frames may still come, however late.
      if (check !== checkThatGivesUp) return
      const text = 'Window frame rendering delayed: 8s late'
      logger.report(text, new Error(text), { remoteWindowId, jitsiId }, LogLevel.Warn)
      onStreamFailed()
    }, checkIntervalMs)
  }
}
