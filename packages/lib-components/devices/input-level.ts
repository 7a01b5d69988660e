/** The highest level, which is also the longest bar in pixels. */
export const highestLevel = 260

/** The level of a microphone, from the magnitudes (0 to 255) of its spectrum. */
export function inputLevel(magnitudes: Uint8Array): number {
  const mean = magnitudes.reduce((sum, magnitude) => sum + magnitude, 0) / magnitudes.length
  return Math.min(((10 * mean) / 260) * 100, highestLevel)
}
