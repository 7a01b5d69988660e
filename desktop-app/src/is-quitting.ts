import { app } from '@orvelle/shell/electron.ts'

let hasBegun = false
app.once('before-quit', () => (hasBegun = true))

/** Whether windows and processes go because the application ends: that is no failure. */
export const isQuitting = () => hasBegun
