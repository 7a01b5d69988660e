import type { RemoteWindowInfo } from '@orvelle/lib-ipc/contracts/types/surfaces.ts'

/** Who shares how many windows, and when they last added one; by `jid`, in the order of the session's list. */
export type SharedWindowMap = ReadonlyMap<string, { lastShare: number; numShared: number }>

export function updateSharedWindowMap(
  previous: SharedWindowMap,
  windows: Pick<RemoteWindowInfo, 'jid'>[],
  now: number,
): { map: SharedWindowMap; hasNewShare: boolean } {
  const map = new Map<string, { lastShare: number; numShared: number }>()
  let hasNewShare = false
  for (const [jid, { length: numShared }] of Map.groupBy(windows, (window) => window.jid)) {
    const before = previous.get(jid)
    const hasGrown = !before || numShared > before.numShared
    map.set(jid, { lastShare: hasGrown ? now : before.lastShare, numShared })
    hasNewShare ||= hasGrown
  }
  return { map, hasNewShare }
}
