/** What the tutorial's bot plays. */
export type OnboardingVideo =
  'greeting' | 'before_game_opens' | 'after_share_window' | 'after_first_turn' | 'won_game' | 'lost_game' | 'draw'
