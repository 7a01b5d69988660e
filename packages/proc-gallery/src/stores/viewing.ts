import type { SharingNotificationPreference } from '@orvelle/lib-ipc/contracts/types/preferences.ts'
import type { SessionUser } from '@orvelle/lib-ipc/contracts/types/session.ts'
import type { RemoteWindowInfo } from '@orvelle/lib-ipc/contracts/types/surfaces.ts'
import { compact, sumBy } from 'es-toolkit'
import { defineStore } from 'pinia'
import { toRaw } from 'vue'
import { featureFlags, frontend, mainMenu, session } from '../clients.ts'
import { logger } from '../logger.ts'
import { useMembers } from './members.ts'
import { useRoom } from './room.ts'
import { isSharing } from './session-users.ts'
import { type SharedWindowMap, updateSharedWindowMap } from './shared-window-map.ts'
import { useTooltips } from './tooltips.ts'
import { useTutorial } from './tutorial.ts'

/** How often an installation shows the instructions on a newly shared window. */
const maxTimesShownOverlay = 2

const findSharer = (jid: string) => toRaw(useMembers().remoteUsers.find((user) => user.jid === jid))
const isFollowModeOn = () => featureFlags().getFeatureFlag('follow_mode')

/** The windows that others share: counting and announcing them, raising them, following their sharer. */
export const useViewing = defineStore('viewing', {
  state: () => ({
    sharedWindowMap: new Map() as SharedWindowMap,
    /** Remote window ids. */
    sharingOverlayShownFor: new Set<number>(),
    followingDeviceId: null as string | null,
  }),

  getters: {
    numRemoteWindowsShared: ({ sharedWindowMap }) => sumBy([...sharedWindowMap.values()], (entry) => entry.numShared),
  },

  actions: {
    onRemoteSharedWindowsChanged(windows: RemoteWindowInfo[]) {
      const { map, hasNewShare } = updateSharedWindowMap(this.sharedWindowMap, windows, Date.now())
      this.sharedWindowMap = map
      if (hasNewShare && useRoom().localAppSettings?.sharingNotificationPreference === 'always') {
        logger.warnIfFails('Failed to open the sharing notification', () => frontend().openSharingNotification())
      }
      this.maybeShowSharingOverlay(windows)
    },

    maybeShowSharingOverlay(windows: RemoteWindowInfo[]) {
      const window = windows.find(({ remoteWid }) => !this.sharingOverlayShownFor.has(remoteWid))
      if (!window) return
      useTooltips().showBTFTooltip()
      const room = useRoom()
      const sharer = findSharer(window.jid)
      const timesShown = room.localAppSettings?.numTimesShownSharingOverlay ?? maxTimesShownOverlay
      if (!sharer || timesShown >= maxTimesShownOverlay) return

      this.sharingOverlayShownFor.add(window.remoteWid)
      logger.warnIfFails('Failed to track the sharing instructions', () =>
        mainMenu().trackOnboardingProgress({ action: 'session/sharingOverlayShown' }),
      )
      logger.warnIfFails('Failed to show the sharing instructions', () =>
        session().showSharingInstructionsOverlay(window.remoteWid, sharer.name ?? ''),
      )
      logger.warnIfFails('Failed to count the sharing instructions', () =>
        room.saveSettings({ numTimesShownSharingOverlay: timesShown + 1 }),
      )
    },

    getPeopleSharing() {
      const sharers = compact([...this.sharedWindowMap.keys()].map(findSharer))
      return sharers.length > 0 ? sharers : null
    },

    async updateSharingNotificationPreference(preference: SharingNotificationPreference) {
      const room = useRoom()
      if (!room.localAppSettings) return
      logger.info('[sharing-notifications]: Setting notification preference', { pref: preference })
      if (preference === 'never') await room.saveSettings({ sharingNotificationPreference: preference })
      else room.localAppSettings.sharingNotificationPreference = preference
    },

    async bringToFrontByJid(jid: string) {
      const sharer = findSharer(jid)
      if (sharer) await this.bringToFrontAndMaybeFollow(sharer)
    },

    async bringToFrontAndMaybeFollow(user: SessionUser) {
      if (!isSharing(user)) return
      const shouldFollow = await isFollowModeOn()
      await session().bringToFront(toRaw(user), shouldFollow)
      useTutorial().bringOnboardingToFront()
      if (shouldFollow) await session().setFollowing(toRaw(user))
    },

    async toggleFollowing(user: SessionUser) {
      if (user.isLocal || !(await isFollowModeOn())) return
      const { jid, uid, deviceId, avJid, isLocal } = user
      logger.info('toggling following user', { jid, uid, deviceId, avJid, isLocal })
      if (await session().isFollowing(toRaw(user))) return session().clearFollowing()
      await session().setFollowing(toRaw(user))
      await session().bringToFront(toRaw(user), true)
    },
  },
})
