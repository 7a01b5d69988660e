import { EventEmitter } from 'node:events'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { LogFile } from './log-file.ts'
import { logLineChannel, writeLog } from './log-writer.ts'
import { logsFolder } from './logs-folder.ts'
import { openLogFiles } from './open-log-files.ts'
import { readAllLogsChannel } from './read-all-logs.ts'

const printed = vi.hoisted(() => {
  const printed: string[] = []
  for (const level of ['debug', 'info', 'warn', 'error'] as const) console[level] = (text) => printed.push(text)
  return printed
})

let folder: string
beforeEach(() => {
  folder = fs.mkdtempSync(path.join(os.tmpdir(), 'orvelle-logs-'))
})
afterEach(() => fs.rmSync(folder, { recursive: true }))

test('the main process writes its own lines, those of the pages, and what modules print', async () => {
  const handle = vi.fn()
  const ipcMain = Object.assign(new EventEmitter(), { handle })
  openLogFiles(ipcMain as never, undefined, folder)
  writeLog('debug', '[owner] text\nmore')
  console.log('printed', { token: 'x' }, 1)
  ipcMain.emit(logLineChannel, {}, '[now] [info] from a page')
  ipcMain.emit(logLineChannel, {}, { not: 'a line' })
  fs.writeFileSync(path.join(folder, 'netlog.json'), '{}')

  const [channel, readAll] = handle.mock.lastCall!
  expect(channel).toBe(readAllLogsChannel)
  const stamp = expect.stringMatching(/^\[\d{4}-\d\d-\d\d \d\d:\d\d:\d\d\.\d{3}\] \[debug\] \[owner\] text$/)
  expect(await readAll()).toEqual([
    {
      path: path.join(folder, 'main.log'),
      lines: [stamp, 'more', expect.stringMatching(/\[info\] printed {"token":"\[redacted\]"} 1$/), ''],
    },
    { path: path.join(folder, 'renderer.log'), lines: ['[now] [info] from a page', ''] },
  ])
  // The reader of stdout has closed the pipe.
  expect(() => process.stdout.emit('error', new Error('write EPIPE'))).not.toThrow()
  expect(printed[0]).toMatch(/^\[\d\d:\d\d:\d\d\.\d{3}\] \[main\] \[debug\] \[owner\] text\nmore$/)
})

test('a full file is rotated', () => {
  const file = path.join(folder, 'x.log')
  fs.writeFileSync(file, 'o'.repeat(5_242_880 - 4))
  const log = new LogFile(file)
  log.write('fit')
  expect(fs.statSync(file).size).toBe(5_242_880)
  log.write('over')
  expect(fs.readFileSync(file, 'utf8')).toBe('over\n')
  expect(fs.statSync(path.join(folder, 'x.old.log')).size).toBe(5_242_880)
})

test('two instances that write to one file keep the newest lines of both', () => {
  const file = path.join(folder, 'x.log')
  const [busy, quiet] = [new LogFile(file), new LogFile(file)]
  const filler = 'o'.repeat(1_000_000)
  quiet.write('quiet, first')
  for (let i = 0; i < 12; i++) busy.write(filler)
  quiet.write('quiet, last')
  const kept = ['x.old.log', 'x.log'].map((name) => fs.readFileSync(path.join(folder, name), 'utf8')).join('')
  expect(kept.replaceAll(filler, 'busy')).toBe('busy\n'.repeat(7) + 'quiet, last\n')
})

test('a write error is reported once and not thrown, and the next write starts a new line', () => {
  const told = vi.spyOn(process.stderr, 'write').mockReturnValue(true)
  const file = path.join(folder, 'x.log')
  fs.mkdirSync(file)
  const log = new LogFile(file)
  log.write('lost')
  log.write('lost too')
  expect(told).toHaveBeenCalledOnce()
  told.mockRestore()

  fs.rmdirSync(file)
  log.write('found')
  expect(fs.readFileSync(file, 'utf8')).toBe('\nfound\n')
})

test.each([
  ['darwin', { XDG_CONFIG_HOME: '/x' }, '/home/Library/Logs/Orvelle'],
  ['linux', { XDG_CONFIG_HOME: '/x' }, '/x/Orvelle/logs'],
  ['linux', {}, '/home/.config/Orvelle/logs'],
  ['win32', { APPDATA: '/roaming' }, '/roaming/Orvelle/logs'],
])('the logs folder on %s with %j', (system, environment, expected) => {
  expect(logsFolder({ system, environment, home: '/home' })).toBe(expected)
})

test('a full disk is told once, and so is the first write that succeeds again', () => {
  const told = vi.spyOn(process.stderr, 'write').mockReturnValue(true)
  const file = path.join(folder, 'x.log')
  fs.symlinkSync('/dev/full', file)
  const onDiskSpace = vi.fn()
  const log = new LogFile(file, onDiskSpace)
  for (const line of ['lost', 'lost too']) log.write(line)
  fs.unlinkSync(file)
  for (const line of ['kept', 'kept too']) log.write(line)
  told.mockRestore()
  expect(onDiskSpace.mock.calls).toEqual([[true], [false]])
})
