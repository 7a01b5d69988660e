import type { OnboardingAction } from '@orvelle/lib-ipc/contracts/types/onboarding.ts'
import { defineStore } from 'pinia'
import { frontend, logger, tellAnalytics } from '../clients.ts'
import { useAccount } from './account.ts'
import { usePreferences } from './preferences.ts'
import { useSession } from './session.ts'

const maxTutorialShowings = 2

/** Records which introductions the user has been through, and reports each to analytics. */
export const useOnboarding = defineStore('onboarding', {
  actions: {
    trackOnboardingProgress({ action, payload }: { action: OnboardingAction; payload?: Record<string, unknown> }) {
      tellAnalytics((analytics) => analytics.uiAction(`onboarding/${action}`, payload))
    },

    onUserCompletedAppOnboarding() {
      this.trackOnboardingProgress({ action: 'app/completedAppOnboarding' })
      usePreferences().localAppSettings.hasCompletedAppOnboarding = true
    },

    /** Unless a session follows, the Main Menu takes the dialog's place. */
    async onUserFinishedAVCheck() {
      this.trackOnboardingProgress({ action: 'app/completedAVCheck' })
      usePreferences().localAppSettings.hasCompletedAvCheck = true
      await useSession().showWindowUnlessInSession()
    },

    onUserSawOnboarding() {
      if (++usePreferences().localAppSettings.numTimesShownOnboarding < maxTutorialShowings) return
      logger.errorIfFails('Failed to save that the tutorial is finished', this.onUserFinishedSessionOnboarding())
    },

    async onUserFinishedSessionOnboarding() {
      this.trackOnboardingProgress({ action: 'session/completedSessionOnboarding' })
      usePreferences().localAppSettings.hasCompletedSessionOnboarding = true
      await useAccount().updateUserProfile({ profile: { showTour: false }, store: true })
    },

    onInviteYourTeamComplete() {
      this.trackOnboardingProgress({ action: 'session/inviteYourTeamClosed' })
      usePreferences().localAppSettings.hasSeenInviteYourTeam = true
      logger.errorIfFails('Failed to bring a window forward', frontend().showSettingsOrSharing())
    },
  },
})
