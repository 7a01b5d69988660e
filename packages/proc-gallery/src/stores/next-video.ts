import type { OnboardingVideo, SessionOnboardingState } from '@orvelle/lib-ipc/contracts/types/onboarding.ts'

export const isResultVideo = (video: OnboardingVideo) => ['won_game', 'lost_game', 'draw'].includes(video)

/** What Vexa has to say at this point of the tutorial; null takes her video away. */
export function getNextVideo(state: SessionOnboardingState): OnboardingVideo | null {
  const { gameMode, turnNumber, isUserSharing, activeVideo, isGameWindowOpen, isComplete, winner } = state
  if (gameMode === 'two-player') return null
  if (turnNumber === 0) {
    if (isUserSharing) return 'after_share_window'
    if (!activeVideo) return 'greeting'
    if (!isGameWindowOpen) return 'before_game_opens'
  }
  if (!isUserSharing) return activeVideo
  if (turnNumber === 1) return 'after_first_turn'
  if (!isComplete) return null
  if (!winner) return 'draw'
  return winner === 'You' ? 'won_game' : 'lost_game'
}
