import { LocalStorageKey } from './local-storage-key.ts'
import { readStoredNumber, storeString } from './stored-values.ts'

const hiddenForDays = 14

/** Hides the feedback dialog until the same time of day in 14 days, or offers it again. */
export function setHideFeedbackDialog(isHidden: boolean): void {
  const until = new Date()
  until.setDate(until.getDate() + hiddenForDays)
  storeString(LocalStorageKey.HIDE_FEEBACK_DIALOG, isHidden ? String(until.getTime()) : null)
}

/** In milliseconds since 1970. */
export const getHideFeedbackDialogUntil = () => readStoredNumber(LocalStorageKey.HIDE_FEEBACK_DIALOG)
