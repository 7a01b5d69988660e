import { app } from '@orvelle/shell/electron.ts'

let hasBegun = false
app.once('before-quit', () => (hasBegun = true))

/** Whether the application is quitting, in which case closing windows and exiting processes are not failures. */
export const isQuitting = () => hasBegun
