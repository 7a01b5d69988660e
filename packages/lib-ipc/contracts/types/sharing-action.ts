/** What the user does with shared windows, as product analytics counts it. */
export type SharingAction =
  | { type: 'sharing-copy' | 'sharing-paste' | 'sharing-shared-display-via-dialog' | 'sharing-unshared-via-dialog' }
  | { type: 'sharing-shared-selected-via-dialog'; n: number }
