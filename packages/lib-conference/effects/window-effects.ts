import { BackgroundBlurEffect } from './background-blur/background-blur-effect.ts'
import type { MediaEffects } from './media-effects.ts'
import { NoiseSuppressionModule } from './noise-suppression/noise-suppression-module.ts'

/** The effects that a window applies to the user's microphone and camera. */
export const windowEffects: MediaEffects = {
  createNoiseSuppression: () => new NoiseSuppressionModule(),
  createBackgroundBlur: () => new BackgroundBlurEffect(document.createElement('canvas')),
}
