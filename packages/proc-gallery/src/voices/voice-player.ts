import type { Scope } from '@orvelle/lib-base/scope.ts'
import { SerialTaskQueue } from '@orvelle/lib-base/serial-task-queue.ts'
import { TimeoutError, withTimeout } from '@orvelle/lib-base/with-timeout.ts'
import { LogLevel } from '@orvelle/lib-ipc/logging/log-record.ts'
import { type Logger, rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import { getPreferredDevices } from '@orvelle/lib-ipc/preferences/preferred-devices.ts'
import { compact, uniq } from 'es-toolkit'

type AudioElement = Pick<HTMLAudioElement, 'srcObject' | 'play' | 'pause' | 'sinkId' | 'setSinkId'>

const playLimitMs = 5000
const retryDelayMs = 500
const maxAttempts = 2
const standInLimitMs = 500
/** A new stream plays a moment before its first packets arrive. */
const overlapMs = 300
const defaultOutput = ''

const identityOf = (stream: MediaStream | null) => stream?.getAudioTracks()[0]?.id ?? stream?.id

/** Plays one member's voice through an audio element, until the scope ends. */
export class VoicePlayer {
  readonly #element: AudioElement
  readonly #scope: Scope
  readonly #logger: Logger
  readonly #plays = new SerialTaskQueue()
  #stream: MediaStream | null = null
  #playRetries = 0

  constructor(element: AudioElement, avJid: string, scope: Scope) {
    this.#element = element
    this.#scope = scope
    this.#logger = rootLogger.namespace('remote-user-audio').withContext({ avJid })
    scope.add(() => (element.srcObject = null))
  }

  setStream(stream: MediaStream | null): void {
    const hasChanged = identityOf(stream) !== identityOf(this.#stream)
    this.#stream = stream
    if (!hasChanged) return
    this.#logger.info('Audio stream changed', { newStreamId: stream?.id })
    this.#playRetries = 0
    if (stream) this.#enqueuePlay()
  }

  /**
   * The conference's speaker comes first: a choice in the settings window reaches this page's local storage later than
   * the conference. A speaker may also be unplugged, so the default output is the last resort.
   */
  async setAudioOutput(activeSpeakerId: string | null): Promise<void> {
    const preferredId = getPreferredDevices().speakerDeviceId
    if (!preferredId) {
      this.#logger.info('No speakerDeviceId to set local audio output to')
      return
    }
    for (const speakerDeviceId of [...uniq(compact([activeSpeakerId, preferredId])), defaultOutput]) {
      this.#logger.debug('Setting local audio output', { speakerDeviceId })
      try {
        await this.#element.setSinkId(speakerDeviceId)
        this.#logger.info('Successfully set local audio output', { speakerDeviceId })
        return
      } catch (error) {
        if (this.#scope.hasEnded) return
        this.#logger.report('Failed to set local audio output', error, { speakerDeviceId })
      }
    }
  }

  #enqueuePlay(): void {
    this.#logger.info('Enqueueing play()')
    void this.#plays.add(() => this.#play())
  }

  async #play(): Promise<void> {
    if (this.#scope.hasEnded) return
    const stream = this.#stream
    if (!stream) {
      this.#logger.info('Attempted to play audio for remote user, but no stream was available. Waiting')
      return
    }
    const overlap = this.#scope.child()
    try {
      await this.#scope.wait(this.#keepFormerStream(stream, overlap))
      this.#logger.debug('Playing audio for remote user', { streamId: stream.id })
      this.#element.srcObject = stream
      this.#logger.debug('Starting playback', { streamId: stream.id })
      await this.#scope.wait(withTimeout(this.#element.play(), playLimitMs))
      this.#logger.info('Successfully attached audio. Playing stream', { streamId: stream.id })
      this.#playRetries = 0
    } catch (error) {
      // A stream that came meanwhile has its own play in the queue.
      const isCurrent = identityOf(stream) === identityOf(this.#stream)
      if (isCurrent && !this.#scope.hasEnded) this.#onPlayFailed(stream, error)
    } finally {
      overlap.after(overlapMs, () => overlap.end())
    }
  }

  /**
   * When a call switches between the bridge and a direct connection, both carry the voice for a while. A second element
   * plays the former stream until the scope ends, so that no word is lost.
   */
  async #keepFormerStream(next: MediaStream, scope: Scope): Promise<void> {
    const { srcObject: former, sinkId } = this.#element
    if (!former || former === next || !('active' in former && former.active)) return
    const standIn = new Audio()
    standIn.srcObject = former
    scope.add(() => (standIn.srcObject = null))
    const playing = standIn.setSinkId(sinkId).then(() => standIn.play())
    await this.#logger.warnIfFails('Failed to keep the former audio stream', withTimeout(playing, standInLimitMs))
  }

  #onPlayFailed(stream: MediaStream, error: unknown): void {
    const details = { playRetries: ++this.#playRetries, streamId: stream.id }
    // On a slow machine the element starts later, without a further attempt.
    const level = error instanceof TimeoutError ? LogLevel.Warn : LogLevel.Error
    if (this.#playRetries >= maxAttempts) {
      this.#logger.report('Retries exceeded. Cannot play audio for user', error, details, level)
      return
    }
    this.#logger.report('Error playing user audio for user. Pausing & retrying', error, details, level)
    this.#element.pause()
    this.#scope.after(retryDelayMs, () => this.#enqueuePlay())
  }
}
