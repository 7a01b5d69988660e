import { pageChannel } from '../process/page-channel.ts'

export interface LogFileLines {
  path: string
  lines: string[]
}

export const readAllLogsChannel = 'orvelle.read-all-logs'

/** Has the main process read every "*.log" file of the logs folder. */
export function readAllLogs(): Promise<LogFileLines[]> {
  return pageChannel()!.invoke(readAllLogsChannel)
}
