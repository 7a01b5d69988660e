import { pollUntil } from '@orvelle/lib-base/poll-until.ts'
import { withTimeout } from '@orvelle/lib-base/with-timeout.ts'
import type { FrontendController } from '@orvelle/lib-ipc/contracts/frontend-controller.ts'
import type { SessionApi } from '@orvelle/lib-ipc/contracts/session-api.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import { delay, noop } from 'es-toolkit'
import type { Session } from './session.ts'
import type { Sessions } from './sessions.ts'

const logger = rootLogger.namespace('session-api')
const leaveReplyLimitMs = 1000
const sessionEndLimitMs = 10_000
/** The old session window closes in this time. */
const pauseMs = 1000

interface SwitchDeps {
  sessions: Pick<Sessions, 'current'>
  starter: Pick<SessionApi, 'startNewSession'>
  leaver: Pick<SessionApi, 'leaveSession'>
  frontend: Pick<FrontendController, 'startOrvelleSession'>
}

/** Moves to another room: the session window leaves as if the user had asked it to, and a new one opens. */
export const sessionSwitcher = ({
  sessions,
  starter,
  leaver,
  frontend,
}: SwitchDeps): Pick<SessionApi, 'switchSession'> => ({
  async switchSession(userProfile, orvelle, localAppSettings, sessionStartedBy) {
    const session = sessions.current
    if (!session) {
      logger.warn('Cannot switch session because there is no current session in progress.')
      const started = starter.startNewSession(userProfile, orvelle, localAppSettings)
      const own = sessions.current
      return started.catch(async (error: unknown) => {
        // No session window would end the failed session, and it would refuse every later join.
        if (sessions.current === own) await leaver.leaveSession()
        throw error
      })
    }

    logger.info('Leaving the current session before moving to new session.')
    await askToLeave(session)
      .catch(() => askToLeave(session))
      .catch(() => logger.error('Failed to leave session twice. Giving up.'))
    logger.info('Waiting for the current session to end before switching to new session.')
    await pollUntil(() => sessions.current !== session, sessionEndLimitMs).catch(noop)
    await delay(pauseMs)
    logger.info('Old session ended. Switching to new session.')
    logger.errorIfFails('Failed to switch sessions', () =>
      frontend.startOrvelleSession({ orvelle, localAppSettings, userProfile, sessionStartedBy }),
    )
    logger.info('Finished switching to new session.')
  },
})

/** The limit ends the wait for the reply, not the leave. */
async function askToLeave(session: Session): Promise<void> {
  try {
    await withTimeout(session.window.leave(), leaveReplyLimitMs)
  } catch (error) {
    // A window that has left may close before it replies.
    if (!session.scope.hasEnded) throw error
  }
}
