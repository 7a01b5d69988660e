import type { FeatureFlags } from '../contracts/types/preferences.ts'
import { rootLogger } from '../logging/logger.ts'
import { LocalStorageKey } from './local-storage-key.ts'

const logger = rootLogger.namespace('persisted-preferences')

export const featureFlagDefaults: Readonly<FeatureFlags> = {
  debug_video_overlay: false,
  virtual_window_debugger: false,
  debug_pairshell: false,
  debug_window_tracking: false,
  stop_full_display_unshare: false,
  gallery_focus_mode_2024: false,
  follow_mode: false,
  retina_screen_sharing: false,
  rtc_events_log: false,
  rtp_dump: false,
  disable_p2p: false,
}

export function persistFeatureFlags(flags: FeatureFlags): void {
  localStorage.setItem(LocalStorageKey.FEATURE_FLAGS, JSON.stringify(flags))
}

/** Returns the stored flags merged over the defaults; flags that no longer exist are dropped. */
export function loadFeatureFlags(): FeatureFlags {
  const stored = parseStored(localStorage.getItem(LocalStorageKey.FEATURE_FLAGS) ?? '{}')
  const known = Object.entries(stored).filter(([flag]) => Object.hasOwn(featureFlagDefaults, flag))
  return { ...featureFlagDefaults, ...Object.fromEntries(known) }
}

function parseStored(text: string): object {
  try {
    return (JSON.parse(text) as object | null) ?? {}
  } catch (error) {
    logger.report(`Error parsing persisted feature flags: ${String(error)}`, error)
    return {}
  }
}
