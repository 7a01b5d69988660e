import { pageChannel } from '../rpc/page-channel.ts'

export interface LogFileLines {
  path: string
  lines: string[]
}

/** The main process answers on it with the files, or with the text of what went wrong. */
export const readAllLogsChannel = 'orvelle.read-all-logs'

/** Every file "*.log" of the logs folder, read while the calling page waits. */
export function readAllLogs(): LogFileLines[] {
  const answer = pageChannel()!.sendSync(readAllLogsChannel) as LogFileLines[] | string
  if (typeof answer === 'string') throw new Error(`Can't read the log files: ${answer}`)
  return answer
}
