import { expect, test, vi } from 'vitest'
import { TestShell } from '../rpc/test-shell.ts'
import { WebContentsRegistry } from '../rpc/web-contents-registry.ts'
import { remoteControlClient } from './remote-control-client.ts'

test('calls reach the current remote-control process', async () => {
  vi.spyOn(console, 'log').mockReturnValue()
  const shell = new TestShell()
  const window = shell.openWindow()
  vi.stubGlobal('ipcRenderer', window.ipcRenderer)
  vi.stubGlobal('location', new URL('http://page/'))
  const registry = new WebContentsRegistry()
  registry.install(shell.ipc.ipcMain)
  const targets: number[] = []
  shell.ipcMain.on('ipc-relay', (_event, target: number) => targets.push(target))

  expect(remoteControlClient).toThrow('remote-control channel not registered')

  registry.add('remote-control', 7)
  const client = remoteControlClient()
  void client.cleanup()
  window.contents.send('remote-control:process-crashed', { newWebcontentsId: 9 })
  await new Promise(setImmediate)
  void client.cleanup()
  await vi.waitUntil(() => targets.length === 2)
  expect(targets).toEqual([7, 9])
})
