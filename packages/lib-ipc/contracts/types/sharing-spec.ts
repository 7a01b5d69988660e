/** What to share: a whole display, or windows by their native ids. */
export type SharingSpec = { shareDisplay: true; displayId: string } | { sharedWindows: number[] }
