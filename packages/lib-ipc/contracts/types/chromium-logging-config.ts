export interface ChromiumLoggingConfig {
  enabled: boolean
  logLevel: number
  /** Verbosity by module, separated by commas. */
  vmodule: string
}
