import { Scope } from '@orvelle/lib-base/scope.ts'
import { withTimeout } from '@orvelle/lib-base/with-timeout.ts'
import { errorTrackingKey } from '@orvelle/lib-ipc/logging/log-record.ts'
import { listen } from '../library/listen.ts'
import type { Conference } from './conference.ts'

const offLimitMs = 5000

/** Turns the transcriber of a conference on and off. A failure is only logged. */
export class Transcription {
  readonly #conference: Conference

  constructor(conference: Conference) {
    this.#conference = conference
  }

  isTranscriptionEnabled(): boolean {
    return this.#conference.jitsiConference.getTranscriptionStatus() === 'on'
  }

  async setTranscriptionEnabled(enable: boolean): Promise<void> {
    const { logger } = this.#conference
    logger.info('setTranscriptionEnabled', { enable })
    if (enable === this.isTranscriptionEnabled()) return
    try {
      await (enable ? this.#turnOn() : this.#turnOff())
      logger.info(`Transcription ${enable ? 'enabled' : 'disabled'}`)
    } catch (error) {
      logger.error(`Error ${enable ? 'enabling' : 'disabling'} transcription`, { [errorTrackingKey]: error })
    }
  }

  async #turnOn(): Promise<void> {
    this.#record(true)
    await this.#conference.jitsiConference.dial('jitsi_meet_transcribe')
  }

  async #turnOff(): Promise<void> {
    const { promise, resolve } = Promise.withResolvers<void>()
    const scope = new Scope()
    listen(scope, this.#conference.jitsiConference, 'conference.transcriptionStatusChanged', (status) => {
      if (status === 'off') resolve()
    })
    this.#record(false)
    await withTimeout(promise, offLimitMs).finally(() => scope.end())
  }

  #record(isTranscribingEnabled: boolean): void {
    this.#conference.jitsiConference.getMetadataHandler().setMetadata('recording', { isTranscribingEnabled })
  }
}
