const minuteMs = 60_000
const hourMs = 60 * minuteMs
const dayMs = 24 * hourMs

const hoursAndMinutes = { hour: '2-digit', minute: '2-digit' } as const
const formats = {
  seconds: new Intl.DateTimeFormat(undefined, { ...hoursAndMinutes, second: '2-digit' }),
  minutes: new Intl.DateTimeFormat(undefined, hoursAndMinutes),
  day: new Intl.DateTimeFormat(undefined, { month: 'short', day: 'numeric' }),
  date: new Intl.DateTimeFormat(),
}

/** Empty for a time that doesn't parse, which a quote can have. */
export function timeOfDay(timestamp: string): string {
  const time = Date.parse(timestamp)
  return Number.isNaN(time) ? '' : formats.seconds.format(time)
}

export function messageTime(timestamp: string): string {
  const time = Date.parse(timestamp)
  return Date.now() - time < dayMs
    ? timeOfDay(timestamp)
    : `${formats.day.format(time)} ${formats.minutes.format(time)}`
}

export function ageLabel(timestamp: string): string {
  const time = Date.parse(timestamp)
  const ageMs = Date.now() - time
  if (ageMs < minuteMs) return 'Just now'
  if (ageMs < hourMs) return `${Math.floor(ageMs / minuteMs)}m ago`
  if (ageMs < dayMs) return `${Math.floor(ageMs / hourMs)}h ago`
  return `${formats.date.format(time)} ${formats.minutes.format(time)}`
}

export function formatFileSize(bytes: number): string {
  const units = ['Bytes', 'KB', 'MB', 'GB']
  const power = Math.max(
    0,
    units.findLastIndex((_unit, index) => bytes >= 1024 ** index),
  )
  return `${Number((bytes / 1024 ** power).toFixed(2))} ${units[power]}`
}

export const megabytes = (bytes: number): string => (bytes / 1024 ** 2).toFixed(2)

/** As "MM:SS". */
export const formatDuration = (seconds: number): string =>
  [seconds / 60, seconds % 60].map((part) => String(Math.floor(part)).padStart(2, '0')).join(':')

/** The seconds of "MM:SS"; any other form gives 0. */
export function parseDuration(duration = ''): number {
  const parts = duration.split(':').map((part) => Number.parseInt(part) || 0)
  return parts.length === 2 ? parts[0]! * 60 + parts[1]! : 0
}
