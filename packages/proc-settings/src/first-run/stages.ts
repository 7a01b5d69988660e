export type OnboardingStage =
  'sign_in' | 'email_verification' | 'welcome' | 'permission_check' | 'pending_urls' | 'done'

interface Progress {
  hasSignedIn: boolean
  isEmailVerified: boolean
  hasSeenWelcome: boolean
}

/** The stage that follows. The first two are left only once the user has done what they ask. */
export function getNextStage(stage: OnboardingStage, progress: Progress): OnboardingStage {
  switch (stage) {
    case 'sign_in':
      if (!progress.hasSignedIn) return 'sign_in'
      if (!progress.isEmailVerified) return 'email_verification'
      return progress.hasSeenWelcome ? 'permission_check' : 'welcome'
    case 'email_verification':
      return progress.isEmailVerified ? 'welcome' : 'email_verification'
    case 'welcome':
      return 'permission_check'
    case 'permission_check':
      return 'pending_urls'
    case 'pending_urls':
    case 'done':
      return 'done'
  }
}
