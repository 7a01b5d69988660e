const audibleLevel = 30
const clearlyLouder = 10

/** Returns the active speaker, given loudness from 0 to 127. Another member takes over only if clearly louder. */
export function speakerAmong(loudness: Map<string, number>, current: string | undefined): string | undefined {
  const [loudest] = [...loudness].sort(([, a], [, b]) => b - a)
  if (!loudest || loudest[1] < audibleLevel) return current
  const toBeat = loudness.get(current ?? '')
  return toBeat === undefined || loudest[1] >= toBeat + clearlyLouder ? loudest[0] : current
}
