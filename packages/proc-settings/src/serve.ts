import { settings } from '@orvelle/lib-ipc/contracts/settings.ts'
import { withoutToken } from '@orvelle/lib-ipc/links/link-text.ts'
import { serveStores } from '@orvelle/lib-store/serve-stores.ts'
import { analytics } from './clients.ts'
import { useAccount } from './stores/account.ts'
import { useCalls } from './stores/calls.ts'
import { useCollaborators } from './stores/collaborators.ts'
import { useFeedback } from './stores/feedback.ts'
import { useFirstRun } from './stores/first-run.ts'
import { useJoin } from './stores/join.ts'
import { useLinks } from './stores/links.ts'
import { useNavigation } from './stores/navigation.ts'
import { useOnboarding } from './stores/onboarding.ts'
import { usePermissions } from './stores/permissions.ts'
import { usePreferences } from './stores/preferences.ts'
import { useRinging } from './stores/ringing.ts'
import { useRooms } from './stores/rooms.ts'
import { useSession } from './stores/session.ts'
import { useSignIn } from './stores/sign-in.ts'
import { useStartUp } from './stores/start-up.ts'
import { useUpdates } from './stores/updates.ts'
import { useWelcome } from './stores/welcome.ts'
import { useWhatsNew } from './stores/whats-new.ts'

/** Lets other processes use the Main Menu, and reports to analytics what its user does. */
export function serveMainMenu(): void {
  const stores = [
    usePreferences(),
    useAccount(),
    useNavigation(),
    useWhatsNew(),
    useSession(),
    useUpdates(),
    useFeedback(),
    useRinging(),
    useJoin(),
    useRooms(),
    useCollaborators(),
    useCalls(),
    useLinks(),
    useOnboarding(),
    usePermissions(),
    useFirstRun(),
    useWelcome(),
    useStartUp(),
    useSignIn(),
  ] as const

  serveStores(settings, stores, {
    analytics: analytics(),
    prefix: 'settings',
    reported: {
      getJoinLastOrvelleOnLaunch: true,
      getNumberOfUserSessions: true,
      toggleUserSetting: true,

      getUserProfile: true,
      updateUserProfile: true,

      gotoEditOrvelleView: true,
      gotoEmailNotVerified: true,
      gotoForceUpdate: true,
      gotoLogin: true,
      gotoSplash: true,
      gotoUnsupportedOS: true,
      gotoWaitingForEmailSignUp: true,
      hideWindow: true,
      maybeGotoWhatsNewView: true,
      openInspector: true,
      openInviteUsers: true,
      openUserSettings: true,
      quitApp: true,
      showSheet: true,

      answerSwitchOrvellePrompt: true,
      hideOrQuitApp: true,
      minimizeWindow: true,
      rejoinActiveOrvelle: true,

      installUpdate: true,
      setInitialFeedbackBannerVisibility: true,

      createOrvelle: true,
      deleteOrvelle: true,
      getOrvelles: true,
      openInviteDialogAndWait: true,
      toggleFavoriteOrvelle: true,

      acceptIncomingCall: true,
      answerCallPendingCalleePrompt: true,
      answerFriendRequest: true,
      callUser: true,
      declineIncomingCall: true,
      maybeCallUser: true,
      onAppQuit: true,
      requestFriend: true,

      authOrvelleViaURL: true,
      callUserViaURL: true,
      copyInviteLink: true,
      generateAndCopyInviteLink: true,
      generateInviteLink: true,
      handleAppURL: ({ url }) => ({ url: withoutToken(url) }),

      onInviteYourTeamComplete: true,
      onUserSawOnboarding: true,

      gotoPermissionsView: true,
      requestAudioRecordingAccess: true,
      requestCameraAccess: true,
      requestRemoteControl: true,
      requestScreenAccess: true,

      createInitialOrvelle: true,
      handleInitialOnboardingDecision: true,
      handleJoinSheetCancelRequest: true,
      handleJoinSheetRequest: true,
      initiallyHandlePendingAppUrls: true,
      onEmailNotVerified: true,
      setInitialOnboardingState: true,
      startProductTour: true,

      signInWithCustomLogin: true,
      signInWithGoogle: true,
      signInWithTolvane: true,
      start: true,
    },
  })
}
