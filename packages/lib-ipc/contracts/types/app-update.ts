/** A newer version, as the update feed describes it. */
export interface AppUpdate {
  version: string
  /** Such as `8.12.0-stable`. */
  versionWithChannel: string
  [detail: string]: unknown
}
