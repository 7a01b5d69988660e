export interface FeatureFlags {
  debug_video_overlay: boolean
  virtual_window_debugger: boolean
  debug_pairshell: boolean
  debug_window_tracking: boolean
  stop_full_display_unshare: boolean
  gallery_focus_mode_2024: boolean
  follow_mode: boolean
  retina_screen_sharing: boolean
  rtc_events_log: boolean
  rtp_dump: boolean
  disable_p2p: boolean
}
