/** The pages' stored data. */
export const session = {
  defaultSession: {
    /** Nothing is left to do here: the engine writes all of it when it ends, and `app.exit` waits for that. */
    flushStorageData(): void {},
  },
}
