import type { Firebase } from '@orvelle/lib-ipc/contracts/firebase.ts'
import type { FrontendController } from '@orvelle/lib-ipc/contracts/frontend-controller.ts'
import type { SessionFeedbackRecord, SessionInProgress } from '@orvelle/lib-ipc/contracts/types/session.ts'
import { VERSION_LABEL } from '@orvelle/lib-ipc/helpers/app-constants.ts'
import { getOSInfo } from '@orvelle/lib-ipc/helpers/os-info.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import { getHideFeedbackDialogUntil, setHideFeedbackDialog } from '@orvelle/lib-ipc/preferences/feedback-dialog.ts'
import type { TolvaneService } from '../telemetry/tolvane-service.ts'

const logger = rootLogger.namespace('session-api')
const shortestRatedSessionMs = 10_000

interface FeedbackDeps {
  cloud: Pick<Firebase, 'collectSessionFeedback'>
  frontend: Pick<FrontendController, 'openFeedbackDialog'>
  logIntake: Pick<TolvaneService, 'sendLogsFromLogFiles'>
  signedInUid(): string | undefined
}

type EndedSession = Pick<SessionInProgress, 'localUser' | 'orvelle' | 'remoteUsersSeen' | 'startTime'>

/** Asks how a session was, and delivers the answer. */
export class Feedback {
  readonly #deps: FeedbackDeps
  #lastSession?: Pick<SessionFeedbackRecord, 'uid' | 'jid' | 'orvelle' | 'startTime' | 'endTime'>

  constructor(deps: FeedbackDeps) {
    this.#deps = deps
  }

  async maybeCollectUserFeedback(session: EndedSession, endTime: Date): Promise<void> {
    const { localUser, orvelle, remoteUsersSeen, startTime = endTime } = session
    const { uid, jid } = localUser
    const count = [...remoteUsersSeen].filter((seen) => seen !== jid).length
    if (count < 1) return logger.info('Skipping feedback collection because there were not enough users', { count })
    const duration = endTime.getTime() - startTime.getTime()
    if (duration < shortestRatedSessionMs) {
      return logger.info('Skipping feedback collection because the session was too short', { duration })
    }
    this.#lastSession = {
      uid,
      jid,
      orvelle: orvelle.id,
      startTime: startTime.toISOString(),
      endTime: endTime.toISOString(),
    }

    if ((getHideFeedbackDialogUntil() ?? 0) > Date.now()) {
      return logger.info('Skipping feedback collection because user hid the dialog')
    }
    setHideFeedbackDialog(false)
    await this.#deps.frontend.openFeedbackDialog(true)
  }

  async sendFeedback(rating: number, useCase: string, comment: string): Promise<void> {
    const session = this.#ownLastSession()
    if (!session) return logger.warn('Failed to collect session feedback. Missing data from the last session.')
    const installation = { osVersion: getOSInfo(), version: VERSION_LABEL }
    await this.#deps.cloud.collectSessionFeedback({ rating, useCase, comment, ...session, ...installation })
    logger.info('Feedback submitted', { rating })
  }

  /** The dialog has closed by the time an upload fails, so the failure is logged here. */
  async submitLogToTolvane(): Promise<void> {
    const session = this.#ownLastSession()
    if (!session) return
    const context = { userFeedback: true, orvelleId: session.orvelle, uid: session.uid }
    await logger.errorIfFails('Failed to upload the log files', () =>
      this.#deps.logIntake.sendLogsFromLogFiles(context),
    )
  }

  /** After a change of user, nothing may go out under the previous user's name. */
  #ownLastSession() {
    if (this.#lastSession?.uid !== this.#deps.signedInUid()) this.#lastSession = undefined
    return this.#lastSession
  }
}
