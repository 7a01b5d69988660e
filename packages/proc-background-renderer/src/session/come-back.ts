import { pollUntil } from '@orvelle/lib-base/poll-until.ts'
import type { DesktopRemoteService } from '@orvelle/lib-ipc/contracts/desktop-remote-service.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import type { SessionWindows } from '../frontend/session-windows.ts'
import type { Session } from './session.ts'

const logger = rootLogger.namespace('session-api')

/** Later, the user no longer expects to be in the call. */
const longestWaitMs = 5 * 60_000
const betweenProbesMs = 2000
const probeLimitMs = 5000
/** So often in a row a call comes back that is lost again within a minute. Then it stays lost. */
const maxShortReturns = 3
const steadyMs = 60_000

const unreachable = "We're unable to reach the Orvelle server"

interface ComeBackDeps {
  desktop: Pick<DesktopRemoteService, 'showMessageBox'>
  sessionWindows: Pick<
    SessionWindows,
    'getActiveOrvelleId' | 'leaveActiveSession' | 'startOrvelleSession' | 'untilClosing'
  >
  signedInUid(): string | undefined
}

/** Tells the user that a call was lost, and takes them back into it as soon as its server answers. */
export class ComeBack {
  readonly #deps: ComeBackDeps
  #returnedAt = -Infinity
  #shortReturns = 0

  constructor(deps: ComeBackDeps) {
    this.#deps = deps
  }

  async afterLossOf(session: Session, wasRemoved: boolean): Promise<void> {
    const { id, name } = session.orvelle
    const { sessionWindows } = this.#deps
    if (wasRemoved) {
      await this.#tell('You have been removed from the call', `You may no longer be a member of "${name}".`)
    } else if (this.#mayReturnTo(session)) {
      // The box may still be open when the user is back.
      const promise = `The connection to "${name}" was lost. It comes back as soon as it can, with your microphone muted.`
      let staysOut = false
      void this.#tell(unreachable, promise, 'Stay out').then((isPressed) => {
        staysOut = isPressed
        if (isPressed && sessionWindows.getActiveOrvelleId() === id) void sessionWindows.leaveActiveSession()
      })
      await this.#returnTo(session, () => staysOut)
    } else {
      const advice = 'Please check your internet connection and try again.'
      await this.#tell(unreachable, `${advice} Please contact support if this issue persists.`)
    }
  }

  #mayReturnTo({ hasJoined, hasSlept }: Session): boolean {
    if (performance.now() - this.#returnedAt > steadyMs) this.#shortReturns = 0
    return hasJoined && !hasSlept && this.#shortReturns < maxShortReturns
  }

  /** Resolves with whether the user has pressed the other button. */
  async #tell(title: string, message: string, ...otherButton: string[]): Promise<boolean> {
    const buttons = ['Ok', ...otherButton]
    const answer = await logger.errorIfFails('Failed to tell of a lost call', () =>
      this.#deps.desktop.showMessageBox({ type: 'error', title, message, buttons, cancelId: 0 }),
    )
    return answer?.response === 1
  }

  async #returnTo({ orvelle, profile, settings, configAddress }: Session, staysOut: () => boolean): Promise<void> {
    const { sessionWindows, signedInUid } = this.#deps
    await sessionWindows.untilClosing()
    const isMoot = () => staysOut() || sessionWindows.getActiveOrvelleId() !== null || signedInUid() !== profile.uid
    const findOutcome = async () => {
      const answers = await canReach(configAddress!)
      return isMoot() ? 'moot' : answers && 'reached'
    }
    const outcome = await pollUntil(findOutcome, longestWaitMs, betweenProbesMs).catch(() => 'too late')
    logger.info('The wait for the lost server is over', { outcome })
    if (outcome !== 'reached') return
    this.#returnedAt = performance.now()
    this.#shortReturns++
    // Nobody may hear or see what the user doesn't expect to share again.
    const onJoin = { muteMicOnJoin: true, shareAllWindowsOnJoin: false, minimizeWindowsBeforeJoin: false }
    await sessionWindows.startOrvelleSession({
      orvelle,
      sessionStartedBy: 'connection-restored',
      userProfile: { ...profile, onJoin },
      localAppSettings: { ...settings, windowSharingSelectionOnLaunch: false },
    })
  }
}

const canReach = (address: string): Promise<boolean> =>
  fetch(address, { cache: 'no-store', signal: AbortSignal.timeout(probeLimitMs) }).then(
    ({ ok }) => ok,
    () => false,
  )
