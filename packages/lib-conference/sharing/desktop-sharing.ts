import { SerialTaskQueue } from '@orvelle/lib-base/serial-task-queue.ts'
import type { OrvelleDisplay } from '@orvelle/lib-ipc/contracts/types/displays.ts'
import type { WindowShareRequest } from '@orvelle/lib-ipc/contracts/types/sharing.ts'
import { errorTrackingKey } from '@orvelle/lib-ipc/logging/log-record.ts'
import { numericColorForId } from '@orvelle/lib-user-colors/user-colors.ts'
import type { Conference } from '../conference/conference.ts'
import type { LocalTrack } from '../library/conference-library.ts'
import {
  areaConstraints,
  type CaptureConstraints,
  displayConstraints,
  endConstraints,
  windowConstraints,
} from './capture-constraints.ts'

type SharingMode = 'not-sharing' | 'sharing-windows' | 'sharing-display'

/**
 * The windows or the display that the user shares. One track carries them all: it is created at the start, added to the
 * conference with the first share, and only muted between shares.
 */
export class DesktopSharing {
  readonly #conference: Conference
  /** Callers end one share and start the next without awaiting. */
  readonly #queue = new SerialTaskQueue()
  #desktopTrack: LocalTrack | undefined
  #sharingMode: SharingMode = 'not-sharing'

  constructor(conference: Conference) {
    this.#conference = conference
  }

  get sharingMode(): SharingMode {
    return this.#sharingMode
  }

  get isSharing(): boolean {
    return this.#sharingMode !== 'not-sharing'
  }

  async useDesktop(): Promise<void> {
    const { library, jitsiConference, logger } = this.#conference
    logger.info('Adding local desktop track')
    try {
      const tracks = await library.createLocalTracks({ devices: ['desktop'] })
      if (!this.#conference.isJoined) {
        await Promise.all(tracks.map((track) => track.dispose()))
        return
      }
      this.#desktopTrack = tracks.find((track) => track.isVideoTrack())
      for (const track of tracks.filter((track) => !track.isVideoTrack())) {
        void jitsiConference.addTrack(track).catch((error: unknown) => {
          logger.error(`Failed to add track: ${error}`, { kind: track.getType(), [errorTrackingKey]: error })
        })
      }
    } catch (error) {
      logger.error(`Error attempting to use desktop: ${error}`, { [errorTrackingKey]: error })
    }
  }

  shareWindows(request: WindowShareRequest): Promise<void> {
    return this.#withTrack((track) => this.#shareWindows(track, request))
  }

  shareDisplay({ displayId }: OrvelleDisplay, colorId: number, showBorder: boolean): Promise<void> {
    return this.#withTrack(async (track) => {
      const { isSharing } = this
      const step = isSharing ? 'Updating to share the entire display' : 'Starting to share entire display'
      this.#conference.logger.info(step, { displayId })
      await apply(track, displayConstraints(displayId, numericColorForId(colorId), showBorder))
      if (!isSharing) {
        await this.#addToConference(track)
        await this.#setMuted(track, false)
      }
      this.#sharingMode = 'sharing-display'
    })
  }

  /** Ends any share, including one of windows. */
  unshareDisplay(): Promise<void> {
    return this.#withTrack(async (track) => {
      this.#conference.logger.info('Unsharing entire display', { sharingMode: this.#sharingMode })
      await this.#stop(track, displayConstraints(0))
    })
  }

  async changeCapturerConfiguration(display: OrvelleDisplay): Promise<void> {
    const { logger } = this.#conference
    if (!this.#desktopTrack) {
      logger.warn('No desktop track to modify!')
      return
    }
    const { displayId, spaceId, scaleFactor, workArea, bounds } = display
    logger.info('Changing capturer configuration', {
      displayId,
      spaceId,
      scaleFactor,
      workArea: JSON.stringify(workArea),
      bounds: JSON.stringify(bounds),
    })
    await apply(this.#desktopTrack, areaConstraints(display))
  }

  async forceEndCapturer(): Promise<void> {
    if (this.#desktopTrack) await apply(this.#desktopTrack, endConstraints)
  }

  async #withTrack(task: (track: LocalTrack) => Promise<void>): Promise<void> {
    await this.#queue.add(async () => {
      if (this.#conference.isJoined && this.#desktopTrack) await task(this.#desktopTrack)
    })
  }

  async #shareWindows(track: LocalTrack, request: WindowShareRequest): Promise<void> {
    const { sharedWindows, implicitlyCapturedWindows, pairshellWindows } = request
    const hasWindows = sharedWindows.length > 0
    if (this.#sharingMode === 'sharing-display') {
      if (hasWindows) console.warn('[Conference] tried to share windows although display sharing is active')
      await apply(track, windowConstraints([], []))
      return
    }
    const { isSharing } = this
    // When only terminals are shared, the track must be in the conference but sends no video.
    if (!isSharing && !hasWindows && pairshellWindows.length === 0) return
    const constraints = windowConstraints(sharedWindows, implicitlyCapturedWindows)
    this.#conference.logger.info(isSharing ? 'Update window list' : 'Beginning to share', constraints)
    if (isSharing && !hasWindows) {
      await this.#stop(track, constraints)
      return
    }
    await apply(track, constraints)
    if (!isSharing) await this.#addToConference(track)
    if (!isSharing && hasWindows) await this.#setMuted(track, false)
    this.#sharingMode = hasWindows ? 'sharing-windows' : 'not-sharing'
  }

  /** Mutes the track even if the capturer fails to stop. */
  async #stop(track: LocalTrack, constraints: CaptureConstraints): Promise<void> {
    try {
      await apply(track, constraints)
    } finally {
      if (this.isSharing) await this.#setMuted(track, true)
      this.#sharingMode = 'not-sharing'
    }
  }

  async #addToConference(track: LocalTrack): Promise<void> {
    const { jitsiConference, logger } = this.#conference
    try {
      await jitsiConference.addTrack(track)
    } catch (error) {
      logger.error(`Error adding track: ${error}`, { [errorTrackingKey]: error })
    }
  }

  async #setMuted(track: LocalTrack, isMuted: boolean): Promise<void> {
    const { logger } = this.#conference
    logger.info(`${isMuted ? 'Muting' : 'Unmuting'} local desktop track`)
    try {
      await (isMuted ? track.mute() : track.unmute())
    } catch (error) {
      logger.error(`Error ${isMuted ? 'muting' : 'unmuting'} desktop track`, { [errorTrackingKey]: error })
    }
  }
}

const apply = (track: LocalTrack, constraints: CaptureConstraints): Promise<void> =>
  track.getTrack().applyConstraints(constraints as MediaTrackConstraints)
