/** A conference deployment to choose from. */
export interface VideoServerRecord {
  id: string
  urls: string[]
}
