/** Sorts newest first, by creation or last use, whichever is later. On a tie the later entry comes first. */
export function byLastUse<Entry extends { id: string; createdAt: string }>(
  entries: readonly Entry[],
  lastUses: Readonly<Record<string, string>>,
): Entry[] {
  const latest = ({ id, createdAt }: Entry) => Math.max(Date.parse(createdAt), Date.parse(lastUses[id] ?? createdAt))
  return entries.toSorted((one, other) => latest(one) - latest(other)).reverse()
}
