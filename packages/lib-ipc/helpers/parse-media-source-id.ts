/** Returns the native window id in a media source id such as "window:42:0", or -1. */
export function parseMediaSourceId(id: string): number {
  return Number(/window:(\d+)/.exec(id)?.[1] ?? -1)
}
