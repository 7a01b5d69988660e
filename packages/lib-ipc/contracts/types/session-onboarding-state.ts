import type { OnboardingVideo } from './onboarding-video.ts'

/** How far the in-call tutorial is. */
export interface SessionOnboardingState {
  isActive: boolean
  isStarted: boolean
  isUserSharing: boolean
  isGameWindowOpen: boolean
  activeVideo: OnboardingVideo | null
  isComplete: boolean
  winner: 'You' | 'Vexa' | null
  turnNumber: number
  gameNumber: number
  gameMode: 'single-player' | 'two-player'
}
