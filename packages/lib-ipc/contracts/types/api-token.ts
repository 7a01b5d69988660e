export interface ApiToken {
  id: string
  note: string
  /** Only in the answer to its creation. */
  secret?: string
}
