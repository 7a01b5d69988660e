import type { ConsoleMethod } from '../core/display.ts'
import type { TrackingConsent } from '../core/runtime.ts'
import type { Fields } from '../core/sanitize.ts'

export const experimentalFeatures = [
  'track_intake_requests',
  'use_tree_walker_for_action_name',
  'feature_operation_vital',
  'short_session_investigation',
  'encode_cookie_options',
  'avoid_fetch_keepalive',
] as const
export type ExperimentalFeature = (typeof experimentalFeatures)[number]

export const reportTypes = ['intervention', 'deprecation', 'csp_violation'] as const
export type ReportType = (typeof reportTypes)[number]

export type OriginRule = string | RegExp | ((origin: string) => boolean)

export interface LogEvent extends Fields {
  date: number
  message: string
  status: string
  origin: string
  view?: { referrer?: string; url: string }
  logger?: { name?: unknown }
}

/** Goes to `beforeSend` beside the event, and is not sent. */
export interface DomainContext {
  handlingStack?: string | undefined
  isAborted?: boolean
}

/** What `init` takes. Rates are percentages. */
export interface InitConfiguration {
  clientToken: string
  site?: string
  proxy?: string | ((request: { path: string; parameters: string }) => string)
  internalAnalyticsSubdomain?: string
  usePciIntake?: boolean
  /** Gets a copy of every event, on the default site. */
  replica?: { clientToken: string; applicationId?: string }

  service?: string | null
  env?: string | null
  version?: string | null
  datacenter?: string
  variant?: string
  sdkVersion?: string
  source?: string

  trackingConsent?: TrackingConsent
  allowedTrackingOrigins?: OriginRule[]
  sessionSampleRate?: number
  telemetrySampleRate?: number
  telemetryConfigurationSampleRate?: number
  telemetryUsageSampleRate?: number

  /** May change the event; returning false drops it. */
  beforeSend?: (event: LogEvent, context: DomainContext | undefined) => boolean | void
  /** Uncaught errors and failed requests. On unless it is false. */
  forwardErrorsToLogs?: boolean
  forwardConsoleLogs?: 'all' | ConsoleMethod[]
  forwardReports?: 'all' | ReportType[]

  storeContextsAcrossPages?: boolean
  trackAnonymousUser?: boolean
  sessionPersistence?: 'cookie' | 'local-storage'
  allowFallbackToLocalStorage?: boolean
  trackSessionAcrossSubdomains?: boolean
  useSecureSessionCookie?: boolean
  usePartitionedCrossSiteSessionCookie?: boolean

  enableExperimentalFeatures?: string[]
  silentMultipleInit?: boolean
  allowUntrustedEvents?: boolean
}

/** The configuration as internal telemetry reports it: without tokens, addresses and functions. */
export const serializeConfiguration = (given: InitConfiguration): Fields => ({
  forward_errors_to_logs: given.forwardErrorsToLogs,
  forward_console_logs: given.forwardConsoleLogs,
  forward_reports: given.forwardReports,
  use_pci_intake: given.usePciIntake,
  session_sample_rate: given.sessionSampleRate,
  telemetry_sample_rate: given.telemetrySampleRate,
  telemetry_configuration_sample_rate: given.telemetryConfigurationSampleRate,
  telemetry_usage_sample_rate: given.telemetryUsageSampleRate,
  use_before_send: Boolean(given.beforeSend),
  use_partitioned_cross_site_session_cookie: given.usePartitionedCrossSiteSessionCookie,
  use_secure_session_cookie: given.useSecureSessionCookie,
  use_proxy: Boolean(given.proxy),
  silent_multiple_init: given.silentMultipleInit,
  track_session_across_subdomains: given.trackSessionAcrossSubdomains,
  track_anonymous_user: given.trackAnonymousUser,
  session_persistence: given.sessionPersistence,
  allow_fallback_to_local_storage: Boolean(given.allowFallbackToLocalStorage),
  store_contexts_across_pages: Boolean(given.storeContextsAcrossPages),
  allow_untrusted_events: Boolean(given.allowUntrustedEvents),
  tracking_consent: given.trackingConsent,
  use_allowed_tracking_origins: Array.isArray(given.allowedTrackingOrigins),
  source: given.source,
  sdk_version: given.sdkVersion,
  variant: given.variant,
})
