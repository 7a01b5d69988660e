/** The local date and time as log files write them, such as 2026-07-12 09:05:01.250. */
export function localTime(date = new Date()): string {
  const shifted = new Date(date.getTime() - date.getTimezoneOffset() * 60_000)
  return shifted.toISOString().slice(0, -1).replace('T', ' ')
}
