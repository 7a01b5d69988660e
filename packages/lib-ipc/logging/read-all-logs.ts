import { pageChannel } from '../process/page-channel.ts'

export interface LogFileLines {
  path: string
  lines: string[]
}

/** The main process replies with the files, or with an error message. */
export const readAllLogsChannel = 'orvelle.read-all-logs'

/** Reads every "*.log" file of the logs folder. Blocks the calling page. */
export function readAllLogs(): LogFileLines[] {
  const answer = pageChannel()!.sendSync(readAllLogsChannel) as LogFileLines[] | string
  if (typeof answer === 'string') throw new Error(`Can't read the log files: ${answer}`)
  return answer
}
