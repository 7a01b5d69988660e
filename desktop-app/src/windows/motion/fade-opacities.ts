export const fadeStepMs = 16

/** The opacities of a fade, one per step: slow at first, and the last one is exactly `to`. */
export function fadeOpacities(from: number, to: number, durationMs: number): number[] {
  const steps = Math.max(1, Math.floor(durationMs / fadeStepMs))
  const at = (step: number) => from + (to - from) * (1 - Math.cos((step / steps) * (Math.PI / 2)))
  return Array.from({ length: steps }, (_, index) => (index === steps - 1 ? to : at(index + 1)))
}
