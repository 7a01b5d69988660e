import { readdir, readFile } from 'node:fs/promises'
import path from 'node:path'
import type { MainChannel } from '../process/shell-ipc.ts'
import { LogFile } from './log-file.ts'
import { logLineChannel, printIfFailure, redirectConsole, writeLinesTo } from './log-writer.ts'
import { logsFolder } from './logs-folder.ts'
import { type LogFileLines, readAllLogsChannel } from './read-all-logs.ts'

/** Opens "main.log" for this process and "renderer.log" for all pages. The main process calls this first. */
export function openLogFiles(
  ipcMain: Pick<MainChannel, 'on' | 'handle'>,
  onDiskSpace?: (isFull: boolean) => void,
  folder = logsFolder(),
): void {
  const [mainFile, pagesFile] = ['main', 'renderer'].map(
    (name) => new LogFile(path.join(folder, `${name}.log`), onDiskSpace),
  ) as [LogFile, LogFile]
  writeLinesTo((line) => mainFile.write(line))
  redirectConsole()
  // Node's own listener prints its warnings as errors. We know which of Node's features are experimental.
  process.removeAllListeners('warning').on('warning', ({ name, message }) => {
    console[name === 'ExperimentalWarning' ? 'info' : 'warn'](`${name}: ${message}`)
  })
  // The reader may close the pipe. Without a listener that is an unhandled error, and printing it would fail again.
  for (const output of [process.stdout, process.stderr]) output.on('error', () => {})

  ipcMain.on(logLineChannel, (_event, line: unknown) => {
    if (typeof line !== 'string') return
    pagesFile.write(line)
    printIfFailure(line)
  })
  ipcMain.handle(readAllLogsChannel, () => readLogFiles(folder))
}

async function readLogFiles(folder: string): Promise<LogFileLines[]> {
  const names = (await readdir(folder)).filter((name) => name.endsWith('.log'))
  return Promise.all(
    names.map(async (name) => {
      const file = path.join(folder, name)
      return { path: file, lines: (await readFile(file, 'utf8')).split(/\r?\n/) }
    }),
  )
}
