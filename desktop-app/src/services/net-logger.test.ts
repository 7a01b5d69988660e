import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterAll, beforeEach, expect, test, vi } from 'vitest'
import { NetLogger } from './net-logger.ts'

const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'net-logger-'))
const settingsFile = path.join(folder, 'orvelle-main-settings.json')
const netLog = { startLogging: vi.fn(), stopLogging: vi.fn() }
const start = async () => {
  const logger = new NetLogger({ netLog, userDataFolder: folder })
  await logger.start()
  return logger
}

beforeEach(() => {
  vi.clearAllMocks()
  vi.stubEnv('APPDATA', undefined)
  vi.stubEnv('XDG_CONFIG_HOME', folder)
  for (const level of ['log', 'error'] as const) vi.spyOn(console, level).mockReturnValue()
})
afterAll(() => fs.rmSync(folder, { recursive: true }))

test('remembers the choice and keeps the other settings', async () => {
  fs.writeFileSync(settingsFile, '{ broken')
  const logger = await start()
  expect(await logger.isNetLoggingEnabled()).toBe(false)
  expect(netLog.startLogging).not.toHaveBeenCalled()

  fs.writeFileSync(settingsFile, '{"other":1}')
  await (await start()).setNetLoggingEnabled(true)
  expect(JSON.parse(fs.readFileSync(settingsFile, 'utf8'))).toEqual({ other: 1, netLoggingEnabled: true })

  vi.clearAllMocks()
  const restarted = await start()
  const file = await restarted.getNetLoggerFile()
  expect(netLog.startLogging).toHaveBeenCalledExactlyOnceWith(file, { captureMode: 'default' })
  expect(fs.statSync(file).mode & 0o777).toBe(0o600)
  await restarted.setNetLoggingEnabled(false)
  expect(netLog.stopLogging).toHaveBeenCalledOnce()
})

test('can start again after a failure', async () => {
  const logger = await start()
  netLog.startLogging.mockRejectedValueOnce(new Error('no engine'))
  await logger.startNetLogging()
  expect(console.error).toHaveBeenCalledWith('Error starting net logging', new Error('no engine'))
  await logger.startNetLogging()
  expect(netLog.startLogging).toHaveBeenCalledTimes(2)
})
