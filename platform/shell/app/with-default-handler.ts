const heading = '[Default Applications]'

/** Returns the desktop's list of default applications with one entry changed or removed. */
export function withDefaultHandler(list: string, mimeType: string, entry: string | undefined): string {
  const lines = list.split('\n')
  const start = lines.indexOf(heading)
  const next = lines.findIndex((line, index) => index > start && line.startsWith('['))
  const end = next < 0 ? lines.length : next
  const isOld = (line: string, index: number) =>
    start >= 0 && index > start && index < end && line.startsWith(`${mimeType}=`)
  const place = lines.findIndex(isOld)
  const line = entry && `${mimeType}=${entry}`
  if (place >= 0) lines.splice(place, 1, ...(line ? [line] : []))
  else if (line && start >= 0) lines.splice(start + 1, 0, line)
  else if (line) return `${list}${list === '' || list.endsWith('\n') ? '' : '\n'}${heading}\n${line}\n`
  return lines.join('\n')
}
