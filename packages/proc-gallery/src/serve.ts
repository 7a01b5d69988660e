import type { End } from '@orvelle/lib-base/scope.ts'
import { gallery } from '@orvelle/lib-ipc/contracts/gallery.ts'
import { serveStores } from '@orvelle/lib-store/serve-stores.ts'
import { analytics } from './clients.ts'
import { logger } from './logger.ts'
import { useCall } from './stores/call.ts'
import { useChat } from './stores/chat.ts'
import { useDevices } from './stores/devices.ts'
import { useDialogs } from './stores/dialogs.ts'
import { useInert } from './stores/inert.ts'
import { useMembers } from './stores/members.ts'
import { useQuality } from './stores/quality.ts'
import { useRoom } from './stores/room.ts'
import { useSharing } from './stores/sharing.ts'
import { useTooltips } from './stores/tooltips.ts'
import { useTranscription } from './stores/transcription.ts'
import { useTutorial } from './stores/tutorial.ts'
import { useView } from './stores/view.ts'
import { useViewing } from './stores/viewing.ts'

/** Serves the stores to the other processes as "gallery", and reports the user's actions to analytics. */
export function serveGallery(): End {
  logger.warnIfFails('Failed to report the view', () => analytics().viewActivated('sharing'))
  const stores = [
    useCall(),
    useChat(),
    useDevices(),
    useDialogs(),
    useInert(),
    useMembers(),
    useQuality(),
    useRoom(),
    useSharing(),
    useTooltips(),
    useTranscription(),
    useTutorial(),
    useView(),
    useViewing(),
  ] as const
  return serveStores(gallery, stores, {
    analytics: analytics(),
    prefix: 'sharing',
    reported: {
      connectToOrvelle: ({ orvelle: { id, name }, sessionStartedBy }) => ({ id, name, joinType: sessionStartedBy }),
      interrupted: true,
      getActiveOrvelle: true,

      toggleVideo: true,
      changeCamera: true,
      changeMicrophone: true,
      changeSpeakers: true,
      updateUseBackgroundBlur: true,
      breakJvbDataChannel: true,
      setFakeRemoteUsers: true,

      disableScreenStream: true,
      bringToFrontByJid: true,
      toggleFollowing: true,
      enableRemoteControl: true,
      disableRemoteControl: true,
      toggleRemoteControl: true,
      updateSharingNotificationPreference: true,
      createShareBox: true,
      shareNewPairshell: true,
      createPairshell: true,

      enableTranscription: true,
      disableTranscription: true,
      toggleChat: true,
      sendChatMessage: true,

      openInviteDialog: true,
      openQualityDialog: true,
      openUserSettings: true,
      openUserSettingsCamera: true,
      openInspector: true,

      setIsFocusMode: true,
      setCompactView: true,
      setVerticalView: true,
      setGalleryView: true,
      setHorizontalView: true,
      cycleViewForward: true,
      cycleViewBackward: true,

      setOnboardingActive: true,
      exitTutorial: true,
      exitTour: true,
      toggleTour: true,
      bringOnboardingToFront: true,
      onUserSharedOnboardingGame: true,
      onLocalSharedWindowsChangedDuringOnboarding: true,
    },
  })
}
