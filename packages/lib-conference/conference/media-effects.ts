import type { TrackEffect } from '../library/conference-library.ts'

/** Makes the effects that a conference lays over its own microphone and camera. */
export interface MediaEffects {
  createNoiseSuppression(): TrackEffect
  /** Nothing where the engine has no off-screen canvases; throws when they can't be used. */
  createBackgroundBlur(): BackgroundBlur | undefined
}

export interface BackgroundBlur extends TrackEffect {
  setInputStream(stream: MediaStream | null): void
}
