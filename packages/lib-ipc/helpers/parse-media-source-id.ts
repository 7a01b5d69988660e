/** The native window number in a capture source's id such as "window:42:0", or -1. */
export function parseMediaSourceId(id: string): number {
  return Number(/window:(\d+)/.exec(id)?.[1] ?? -1)
}
