/** The local storage keys that windows share. A missing key means that nothing was chosen or done yet. */
export const LocalStorageKey = {
  /** Device ids of the preferred camera, microphone and speakers. */
  PREFERRED_CAMERA: 'ov-preferred-camera',
  PREFERRED_MIC: 'ov-preferred-microphone',
  PREFERRED_SPEAKERS: 'ov-preferred-speakers',
  /** The time until which the feedback dialog isn't offered, in milliseconds since 1970. */
  HIDE_FEEBACK_DIALOG: 'ov-hide-feedback-dialog',
  /** JSON with the Main Menu's `LocalAppSettings`, under `settings.localAppSettings`. */
  MAIN_MENU: 'ov-main-menu',
  /** JSON of `FeatureFlags`. */
  FEATURE_FLAGS: 'ov-feature-flags',
  /** JSON of the session window's bounds, as fractions of its display. */
  SHARING_WINDOW_BOUNDS: 'ov-sharing-window-bounds',
  /** When logs were last sent, in milliseconds since 1970. */
  USER_LOG_SUBMISSION_TIMESTAMP: 'ov-user-log-submission-timestamp',
  /** When the user first agreed to share a terminal, as ISO 8601; only its presence matters. */
  DATE_OF_FIRST_SHARED_PAIRSHELL: 'ov-date-of-first-shared-pairshell',
  /** "true" if an automatic transcription is no longer announced. */
  TOLVANE_SUMMARY_AUTO_START_DO_NOT_REMIND: 'ov-tolvane-summary-auto-start-do-not-remind',
  /** "mouse" or "touchpad": what the user steers the pointer with. */
  PREFERRED_INPUT_METHOD: 'windows-remote-control-preferred-input-method',
  /** JSON with the inspector's size and its open sections. */
  INSPECTOR: 'orvelle:inspector',
  /** "true" while an inspector is open, so that the next start opens it again. */
  INSPECTOR_OPEN: 'inspector-open',
  /** Name of the priority of the thread that injects remote input. */
  REMOTE_CONTROL_THREAD_PRIORITY: 'remote-control-windows-thread-priority',
  /** "true" if the next start switches to the experimental remote control. */
  EXPERIMENTAL_REMOTE_CONTROL: 'experimental-remote-control',
} as const
export type LocalStorageKey = (typeof LocalStorageKey)[keyof typeof LocalStorageKey]
