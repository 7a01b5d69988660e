import type { TrackEffect } from '../library/conference-library.ts'

/** Creates the effects that a conference applies to the local microphone and camera. */
export interface MediaEffects {
  createNoiseSuppression(): NoiseSuppression
  /** Throws if Chromium can't render it. */
  createBackgroundBlur(): TrackEffect
}

export interface NoiseSuppression extends TrackEffect {
  /** Closes the audio graph permanently. */
  destroy(): Promise<void>
}
