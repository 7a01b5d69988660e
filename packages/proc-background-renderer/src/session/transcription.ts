import type { JitsiFacade } from '@orvelle/lib-ipc/contracts/jitsi-facade.ts'
import type { UserProfile } from '@orvelle/lib-ipc/contracts/types/accounts.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import type { SessionEvents } from './session-events.ts'
import type { Session } from './session.ts'

const logger = rootLogger.namespace('session-api')

interface TranscriptionDeps {
  events: SessionEvents
  conferences: Pick<JitsiFacade, 'startTranscription'>
  shouldAutoStartTranscription(user: UserProfile, orvelleId: string): Promise<boolean>
}

/** Whether the session window offers transcription, and whether it starts by itself. */
export class Transcription {
  readonly #deps: TranscriptionDeps
  #isAvailable = false

  constructor(deps: TranscriptionDeps) {
    this.#deps = deps
  }

  isTranscriptionAvailable(): boolean {
    return this.#isAvailable
  }

  /** Asks whether the room of a new session is transcribed automatically. A failure counts as no. */
  async check({ scope, profile, orvelle }: Pick<Session, 'scope' | 'profile' | 'orvelle'>): Promise<boolean> {
    this.#setAvailable(false)
    const startsByItself = await this.#deps
      .shouldAutoStartTranscription(profile, orvelle.id)
      .catch((error: unknown) => {
        logger.report('Failed to check if transcription should be auto started', error)
        return false
      })
    if (scope.hasEnded) return false // The next room must not get this one's answer.
    if (startsByItself) this.offer()
    this.#deps.events.emit('transcription-auto-start-changed', startsByItself)
    return startsByItself
  }

  offer(): void {
    this.#setAvailable(true)
  }

  async start(): Promise<void> {
    logger.info('Auto starting transcription')
    await this.#deps.conferences.startTranscription()
  }

  #setAvailable(isAvailable: boolean): void {
    this.#isAvailable = isAvailable
    this.#deps.events.emit('transcription-available-changed', isAvailable)
  }
}
