import { app } from '@orvelle/shell/electron.ts'

let hasBegun = false
// An exit that asks nobody begins with the second event.
for (const event of ['before-quit', 'quit']) app.once(event, () => (hasBegun = true))

/** Whether the application is quitting, in which case closing windows and exiting processes are not failures. */
export const isQuitting = () => hasBegun
