/** A step of the first run or of the in-call tutorial, as product analytics counts it. */
export type OnboardingAction =
  | 'app/appOnboardingShown'
  | 'app/avCheckAudioInputChanged'
  | 'app/avCheckAudioOutputChanged'
  | 'app/avCheckAudioTested'
  | 'app/avCheckMuteOptionChagned'
  | 'app/completedAVCheck'
  | 'app/completedAppOnboarding'
  | 'app/enteredJoinLink'
  | 'app/getHelp'
  | 'app/initialAction'
  | 'app/permissionsGranted'
  | 'app/permissionsNeeded'
  | 'session/completedSessionOnboarding'
  | 'session/gameClosed'
  | 'session/gameCompleted'
  | 'session/gameStarted'
  | 'session/gameWindowOpened'
  | 'session/inviteYourTeamClosed'
  | 'session/openedUseCase'
  | 'session/playAgain'
  | 'session/remoteUserInterrupted'
  | 'session/sharingOverlayShown'
  | 'session/starting'
  | 'session/twoPlayerEnabled'
  | 'session/twoPlayerTurnTaken'
  | 'session/userAborted'
  | 'session/userDrawGame'
  | 'session/userLostGame'
  | 'session/userSharedGame'
  | 'session/userTookFirstTurn'
  | 'session/userUnsharedGame'
  | 'session/userWonGame'
  | 'session/videoMuted'
  | 'session/videoPlayed'
  | 'session/videoUnmuted'

/** What a new user chooses first. */
export type OnboardingDecision = 'join-invited' | 'skip-invited' | 'create-ov' | 'have-join-link' | 'cancel'

export type OnboardingTooltip = 'remote-user-joined' | 'video-size' | 'share-window' | 'btf'

/** What the tutorial's bot plays. */
export type OnboardingVideo =
  'greeting' | 'before_game_opens' | 'after_share_window' | 'after_first_turn' | 'won_game' | 'lost_game' | 'draw'

/** The game is for two players once a teammate has taken the bot's place. */
export type TutorialGameMode = 'single-player' | 'two-player'

/** How far the in-call tutorial is. */
export interface SessionOnboardingState {
  isActive: boolean
  isStarted: boolean
  isUserSharing: boolean
  isGameWindowOpen: boolean
  activeVideo: OnboardingVideo | null
  isComplete: boolean
  /** Of the last game; null after a draw. */
  winner: 'You' | 'Vexa' | null
  /** The user's turns in all games. */
  turnNumber: number
  /** Completed games. */
  gameNumber: number
  gameMode: TutorialGameMode
}

export type PermissionInstruction = 'ScreenShareInstructions' | 'AccessibilityInstructions'

/** The sheets over the Main Menu's room list. */
export type SheetName = 'friends' | 'orvelle-action' | 'create-orvelle' | 'join-orvelle'
