import { reportMessage } from '@orvelle/lib-ipc/logging/error-report-client.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import type { LogFileLines } from '@orvelle/lib-ipc/logging/read-all-logs.ts'
import { sortBy, sumBy } from 'es-toolkit'
import { type LogFileLine, parseAppLogLine, parserForLogFile } from './log-file-line.ts'

const logger = rootLogger.namespace('log-upload')
const firstFiles = ['renderer.log', 'main.log', 'sharing-tab.log']
const sensitiveWords = /password|email|credentials|read users/i
const oldestLineMs = 3_600_000
const maxLines = 3000

interface ParsedFile {
  name: string
  lines: LogFileLine[]
}

/** Chooses what an upload sends: of each file its newest lines, newest first, in proportion to the file's size. */
export function selectLogLines(files: LogFileLines[], now: number): ParsedFile[] {
  const parsed = files.map((file) => parseFile(file, now))
  const total = sumBy(parsed, ({ lines }) => lines.length)
  return sortBy(parsed, [rankOf]).map(({ name, lines }) => {
    const linesAllowed = total === 0 ? 0 : Math.floor((lines.length / total) * maxLines)
    logger.info('Log file details:', { name, lines: lines.length, linesAllowed })
    return { name, lines: lines.toReversed().slice(0, linesAllowed) }
  })
}

function parseFile({ path, lines }: LogFileLines, now: number): ParsedFile {
  const name = path.replace(/.*[/\\]/, '')
  const parser = parserForLogFile(name)
  if (!parser) reportMessage(`No parser defined for filename: ${name}`)
  const parse = parser ?? parseAppLogLine
  return { name, lines: lines.flatMap((line) => parse(line) ?? []).filter((line) => maySend(line, now)) }
}

function maySend({ message, log_timestamp }: LogFileLine, now: number): boolean {
  const isOld = log_timestamp !== 0 && now - log_timestamp > oldestLineMs
  return !isOld && !sensitiveWords.test(message)
}

const rankOf = ({ name }: ParsedFile) => (firstFiles.includes(name) ? firstFiles.indexOf(name) : firstFiles.length)
