import type { OnboardingVideo } from '@orvelle/lib-ipc/contracts/types/onboarding.ts'
import afterFirstTurn from './after-first-turn.mp4'
import afterShareWindow from './after-share-window.mp4'
import beforeGameOpens from './before-game-opens.mp4'
import draw from './draw.mp4'
import greeting from './greeting.mp4'
import lostGame from './lost-game.mp4'
import wonGame from './won-game.mp4'

/** The addresses of Vexa's videos. Her words stand in the picture too, for users without sound. */
export const clips: Record<OnboardingVideo, string> = {
  greeting,
  before_game_opens: beforeGameOpens,
  after_share_window: afterShareWindow,
  after_first_turn: afterFirstTurn,
  won_game: wonGame,
  lost_game: lostGame,
  draw,
}
