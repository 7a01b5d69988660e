import type { Size } from '@orvelle/lib-ipc/contracts/types/geometry.ts'
import type { DialogKind } from '@orvelle/lib-ipc/contracts/types/windows.ts'

/** Each dialog's size before zoom. */
export const dialogSizes: Record<DialogKind, Size> = {
  'permissions-dialog': { width: 886, height: 496 },
  'pairshell-confirmation-dialog': { width: 330, height: 450 },
  'user-settings-dialog': { width: 570, height: 638 },
  'email-signin-dialog': { width: 480, height: 259 },
  'email-invite-dialog': { width: 480, height: 509 },
  'call-quality-dialog': { width: 480, height: 430 },
  'user-feedback': { width: 428, height: 592 },
  'user-onboarding': { width: 760, height: 520 },
  'invite-your-team': { width: 760, height: 520 },
  'window-sharing-dialog': { width: 650, height: 590 },
  'auto-transcript-dialog': { width: 327, height: 218 },
}

/** Outside a session these open on the display of the Main Menu. */
export const dialogKindsOnMainMenuDisplay: ReadonlySet<DialogKind> = new Set([
  'permissions-dialog',
  'user-settings-dialog',
  'email-signin-dialog',
  'email-invite-dialog',
  'user-feedback',
  'user-onboarding',
  'invite-your-team',
])
