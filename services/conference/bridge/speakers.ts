const audibleLevel = 30
const clearlyLouder = 10

/** Whoever speaks now, by loudness from 0 to 127: another one only takes over by being clearly louder. */
export function speakerAmong(loudness: Map<string, number>, current: string | undefined): string | undefined {
  const [loudest] = [...loudness].sort(([, a], [, b]) => b - a)
  if (!loudest || loudest[1] < audibleLevel) return current
  const toBeat = loudness.get(current ?? '')
  return toBeat === undefined || loudest[1] >= toBeat + clearlyLouder ? loudest[0] : current
}
