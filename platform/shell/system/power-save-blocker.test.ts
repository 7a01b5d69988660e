import { once } from 'node:events'
import { mkdtempDisposableSync } from 'node:fs'
import { createServer, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { powerSaveBlocker } from './power-save-blocker.ts'

test('the desktop has a request to stay awake for as long as any blocker runs', async () => {
  using folder = mkdtempDisposableSync(path.join(tmpdir(), 'bus-'))
  const bus = createServer().listen(path.join(folder.path, 'socket'))
  onTestFinished(() => void bus.close())
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', `unix:path=${bus.address()}`)
  const blockers = [1, 2].map(() => powerSaveBlocker.start('prevent-display-sleep'))

  const [connection] = (await once(bus, 'connection')) as [Socket]
  let asked = ''
  connection.on('data', (data) => (asked += data))
  connection.write('OK 1234\r\n')
  await expect.poll(() => asked).toContain('Inhibit')
  const released = once(connection, 'close')
  powerSaveBlocker.stop(blockers[0]!)
  const isHeld = Promise.race([released.then(() => false), new Promise((resolve) => setTimeout(resolve, 50, true))])
  expect(await isHeld).toBe(true)
  powerSaveBlocker.stop(blockers[1]!)
  await released
})
