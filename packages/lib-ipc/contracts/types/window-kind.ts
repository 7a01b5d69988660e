import type { DialogKind } from './dialog-kind.ts'

/** The windows that any process can ask for. */
export type WindowKind =
  | DialogKind
  | 'gallery'
  | 'inspector'
  | 'onboarding-confetti'
  | 'onboarding-game'
  | 'Orvelle Chat'
  | 'orvelle-overlay'
  | 'pair-shell'
  | 'pair-window'
  | 'remote-control-notification'
  | 'Screen region to share'
  | 'settings'
  | 'sharing-notification'
  | 'sharing-notification-popover'
  | 'sharing-overlay'
