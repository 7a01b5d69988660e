import type { TrackEffect } from '../library/conference-library.ts'

/** Makes the effects that a conference lays over its own microphone and camera. */
export interface MediaEffects {
  createNoiseSuppression(): NoiseSuppression
  /** Throws where the engine can't draw it. */
  createBackgroundBlur(): TrackEffect
}

export interface NoiseSuppression extends TrackEffect {
  /** Ends its audio graph for good. */
  destroy(): Promise<void>
}
