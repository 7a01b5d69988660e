/** The pages' stored data. */
export const session = {
  defaultSession: {
    /** Nothing to do: Chromium flushes its storage when it exits, and `app.exit` waits for that. */
    flushStorageData(): void {},
  },
}
