import { DelegatingEventEmitter } from '@orvelle/lib-base/emitter.ts'
import { Scope } from '@orvelle/lib-base/scope.ts'
import { SerialTaskQueue } from '@orvelle/lib-base/serial-task-queue.ts'
import { errorTrackingKey } from '@orvelle/lib-ipc/logging/log-record.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import type { ConferenceLibrary, LibraryConference, LocalTrack } from '../library/conference-library.ts'
import { listen } from '../library/listen.ts'

const logger = rootLogger.namespace('local-audio-manager')

const maxRetries = 10

/** A microphone's track and its original source, which is kept because effects replace the track's media. */
interface Microphone {
  track: LocalTrack
  source: MediaStreamTrack
}

/** The microphone of one conference: switches it, keeps the mute state across switches and counts its failures. */
export class LocalAudioManager extends DelegatingEventEmitter<{ 'track-error': []; 'max-retries-reached': [] }> {
  /** The device id that the last successful switch requested. */
  micDeviceId: string | undefined
  readonly #library: ConferenceLibrary
  readonly #conference: LibraryConference
  readonly #replaceQueue = new SerialTaskQueue()
  readonly #failures = new Map<string | undefined, number>()
  /** Owns the listeners of the current microphone. */
  #following = new Scope()
  #current: Microphone | undefined
  #wasMutedAtRemoval = false
  #isReleased = false

  constructor(library: ConferenceLibrary, conference: LibraryConference) {
    super()
    this.#library = library
    this.#conference = conference
  }

  /** Resolves when the switch is over, even if it failed; failures are emitted as events. */
  useMicrophoneQueued(deviceId?: string): Promise<void> {
    return this.#replaceQueue.add(() => this.#useMicrophone(deviceId))
  }

  /** The id and label of the microphone in use. */
  get microphone(): { deviceId: string; label: string } | undefined {
    const deviceId = this.#current?.track.getDeviceId()
    return deviceId === undefined ? undefined : { deviceId, label: this.#current!.source.label }
  }

  /** A later switch opens a microphone again, muted if this one was. */
  async removeMicrophone(): Promise<void> {
    const former = this.#current
    if (!former) return
    this.#wasMutedAtRemoval = former.track.isMuted()
    this.#current = undefined
    this.#following.end()
    await this.#dispose(former)
  }

  /** Permanent: a microphone that is still opening is closed, too. */
  async release(): Promise<void> {
    this.#isReleased = true
    await this.removeMicrophone()
  }

  async #useMicrophone(deviceId?: string): Promise<void> {
    if (this.#isReleased) return
    const start = performance.now()
    const former = this.#current
    const wasMuted = former ? former.track.isMuted() : this.#wasMutedAtRemoval
    const log = (step: string, details: Record<string, unknown> = {}) =>
      logger.info(`[OV-AUDIO] ${step}`, { deviceId, elapsedMs: performance.now() - start, ...details })
    log('Use microphone - START', { current: describe(former) })
    let next: Microphone | undefined
    try {
      next = await this.#open(deviceId)
      log('Use microphone - NEW TRACK CREATED', { new: describe(next), trackWasMuted: wasMuted })
      if (wasMuted || former?.track.isMuted()) {
        logger.info('Previous state was muted. Adding new local audio track as muted.')
        await next.track.mute()
      }
      log('Use microphone - REPLACING TRACK', { old: describe(former), new: describe(next) })
      await this.#conference.replaceTrack(former?.track ?? null, next.track)
      log('Use microphone - TRACK REPLACED', { conferenceTrackId: this.#conference.getLocalAudioTrack()?.getId() })
      // A mute during the switch was applied to the old track.
      if (former?.track.isMuted() && !next.track.isMuted()) await next.track.mute()
      if (this.#isReleased) throw new Error('The conference was left meanwhile')
    } catch (error) {
      if (next) await this.#dispose(next)
      if (!this.#isReleased) this.#onSwitchFailed(error, deviceId, performance.now() - start)
      return
    }
    const muteStateChangedDuringSwitch = former !== undefined && former.track.isMuted() !== wasMuted
    this.#follow(next)
    this.micDeviceId = deviceId
    if (former) await this.#dispose(former)
    else log('No old track to dispose (first track creation)')
    log('Successfully added new audio track', { new: describe(next), muteStateChangedDuringSwitch })
  }

  async #open(micDeviceId?: string): Promise<Microphone> {
    const [track] = await this.#library.createLocalTracks({ devices: ['audio'], micDeviceId })
    if (!track) throw new Error('The library has made no track')
    return { track, source: track.getTrack() }
  }

  #follow(microphone: Microphone): void {
    const { track } = microphone
    this.#current = microphone
    this.#failures.set(track.getDeviceId(), 0)
    this.#following.end()
    this.#following = new Scope()
    listen(this.#following, track, 'track.no_data_from_source', (isSilent) => {
      if (!isSilent) return // The source delivers data again.
      logger.error('Receiving no data from source', { deviceId: this.micDeviceId })
      this.#countFailure()
    })
    listen(this.#following, track, 'track.stopped', () => {
      logger.error('Local track stopped.')
      this.#countFailure()
    })
  }

  async #dispose({ track, source }: Microphone): Promise<void> {
    try {
      await track.dispose()
    } catch (error) {
      logger.error('[OV-AUDIO] Failed to dispose old track', { trackId: track.getId(), [errorTrackingKey]: error })
    }
    source.stop()
  }

  #onSwitchFailed(error: unknown, deviceId: string | undefined, failureDurationMs: number): void {
    if (deviceId === undefined && error instanceof Error && error.name === 'NotFoundError') {
      logger.warn('[OV-AUDIO] This machine has no microphone')
      return this.#countFailure()
    }
    if (error instanceof this.#library.errorTypes.JitsiTrackError && error.gum?.error) {
      const { name, message, stack } = error.gum.error
      logger.error("useMicrophone JitsiTrackError's nested error's details", { name, message, stack })
      delete error.gum.error // It can't be serialized for the report.
    }
    logger.error(`[OV-AUDIO] Failed attempting to use microphone: ${error}`, {
      deviceId,
      failureDurationMs,
      [errorTrackingKey]: error,
    })
    this.#countFailure()
  }

  /** Failures count against the microphone in use, also when another one can't be opened. */
  #countFailure(): void {
    if (!this.#current) return
    const deviceId = this.#current.track.getDeviceId()
    const count = this.#failures.get(deviceId) ?? 0
    if (count > maxRetries) {
      this.emit('max-retries-reached')
      return
    }
    this.#failures.set(deviceId, count + 1)
    this.emit('track-error')
  }
}

const describe = (microphone?: Microphone) =>
  microphone && {
    trackId: microphone.track.getId(),
    deviceId: microphone.track.getDeviceId(),
    isMuted: microphone.track.isMuted(),
  }
