import type { SessionUser } from '@orvelle/lib-ipc/contracts/types/session.ts'
import { SurfaceType, WindowMode } from '@orvelle/lib-ipc/contracts/types/surfaces.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import { FeatureFlagsService } from '@orvelle/lib-ipc/preferences/feature-flags-service.ts'
import { minBy } from 'es-toolkit'
import type { SurfaceRegistry } from './surface-registry.ts'
import type { Surface } from './surface.ts'

const logger = rootLogger.namespace('remote-window-controller')
const isFollowModeOn = () => FeatureFlagsService.instance().getFeatureFlag('follow_mode')

/** The member that the local user follows. */
export interface Followed {
  getFollowingUser(): SessionUser | null
  isFollowing(user: SessionUser): boolean
  setFollowing(user: SessionUser): void
  clearFollowing(): void
}

/** Keeps the followed member's frontmost window in front here too, and starts and stops following with the windows. */
export class WindowFollowing {
  readonly #followed: Followed
  readonly #surfaces: Pick<SurfaceRegistry<Surface>, 'all'>
  readonly #localOrder: (surface: Surface) => number

  constructor(
    followed: Followed,
    surfaces: Pick<SurfaceRegistry<Surface>, 'all'>,
    localOrder: (surface: Surface) => number,
  ) {
    this.#followed = followed
    this.#surfaces = surfaces
    this.#localOrder = localOrder
  }

  followsAnother(user: SessionUser): boolean {
    return this.#followed.getFollowingUser() !== null && !this.#followed.isFollowing(user)
  }

  onCreated({ sharer, surfaceType }: Surface): void {
    if (surfaceType === SurfaceType.DISPLAY || !isFollowModeOn() || this.#followed.getFollowingUser()) return
    this.#followed.setFollowing(sharer)
  }

  onLastClosed(sharer: SessionUser): void {
    if (isFollowModeOn() && this.#followed.isFollowing(sharer)) this.#followed.clearFollowing()
  }

  onUpdated(sharer: SessionUser): void {
    if (!this.#followed.isFollowing(sharer)) return
    const theirs = this.#frontmostOf(sharer)
    const shown = this.#surfaces.all.filter(({ isHidden }) => !isHidden)
    const ours = minBy(shown, this.#localOrder)
    if (!theirs || theirs === ours || theirs.surfaceType === SurfaceType.DISPLAY || !ours?.window) return
    theirs.window?.setAbove(ours.window).catch((error: unknown) => {
      logger.warn(`Failed to bring remote window ${theirs.window?.ids.bwId} to front: ${error}`)
    })
  }

  /** A user who turns to another window has stopped following. */
  onFocus(surface: Surface): void {
    const user = this.#followed.getFollowingUser()
    if (!user || !isFollowModeOn() || surface === this.#frontmostOf(user)) return
    if (surface.surfaceType === SurfaceType.DISPLAY || surface.mode === WindowMode.DRAW) return
    this.#followed.clearFollowing()
    logger.info('Follow mode: stopped following', { deviceId: user.deviceId })
    new Notification('Follow mode stopped', { body: `No longer following ${user.name ?? 'a member'}` })
  }

  #frontmostOf({ deviceId }: SessionUser): Surface | undefined {
    const surfaces = this.#surfaces.all.filter(({ sharer }) => sharer.deviceId === deviceId)
    return minBy(surfaces, ({ remoteOrder }) => remoteOrder)
  }
}
