import { createProxy } from '@orvelle/lib-ipc/rpc/create-proxy.ts'
import { registerProxy } from '@orvelle/lib-ipc/rpc/register-proxy.ts'
import { afterAll, expect, test, vi } from 'vitest'
import { lamp, LampHost } from './fixtures/rpc/lamp.ts'
import { openFixtureWindows } from './fixtures/rpc/open-fixture-windows.ts'
import { visitor } from './fixtures/rpc/visitor.ts'
import { startShell } from './fixtures/shell/start-shell.ts'

await startShell()
const windows = await openFixtureWindows()
afterAll(windows.close)
const mainLamp = new LampHost()
registerProxy(lamp, mainLamp)

/** A window with clients for its two services. */
async function openWindow() {
  const window = await windows.openWindow()
  const id = window.webContents.id
  const at = { targetWebContentsId: id }
  return { window, id, visitor: createProxy({ ...visitor, ...at }), lamp: createProxy({ ...lamp, ...at }) }
}

test('values, functions, events and errors pass between all processes', async () => {
  const [guest, host] = [await openWindow(), await openWindow()]
  const visit = {
    watts: 40,
    answer: 'bright',
    heard: [
      [false, 1],
      [true, 2],
    ],
    failure: { isTypeError: true, message: 'burnt', code: 'E_BURNT', isCauseRangeError: true },
  }
  expect(await guest.visitor.visit()).toEqual(visit)
  expect(await guest.visitor.visit(host.id)).toEqual(visit)
  expect([mainLamp.listenerCount('switched'), await host.lamp.observers()]).toEqual([0, 0])
  expect(await guest.visitor.wait(50)).toBe('IPC timeout waiting for lamp.never')
  expect(await guest.visitor.wait(50, host.id)).toBe('IPC timeout waiting for lamp.never')
  guest.window.destroy()
  host.window.destroy()
})

test.each(['closed', 'crashed'])('calls to a window that has %s fail at once', async (how) => {
  const [guest, host] = [await openWindow(), await openWindow()]
  const answer = guest.visitor.wait(60_000, host.id)
  await host.lamp.watts
  if (how === 'closed') host.window.destroy()
  else host.window.webContents.forcefullyCrashRenderer()
  expect(await answer).toBe('The host of lamp ended before it answered never')
  const late = await openWindow()
  expect(await late.visitor.wait(60_000, host.id)).toBe('The host of lamp ended before it answered never')
  expect((await guest.visitor.visit()).answer).toBe('bright')
  for (const { window } of [guest, late]) window.destroy()
  if (how === 'crashed') host.window.destroy()
})

test('the subscriptions of a window end with it', async () => {
  const [guest, crashing, host] = [await openWindow(), await openWindow(), await openWindow()]
  for (const { visitor } of [guest, crashing]) {
    await visitor.watch()
    await visitor.watch(host.id)
  }
  expect([mainLamp.listenerCount('switched'), await host.lamp.observers()]).toEqual([2, 2])
  guest.window.destroy()
  crashing.window.webContents.forcefullyCrashRenderer()
  await expect.poll(() => host.lamp.observers()).toBe(0)
  expect(mainLamp.listenerCount('switched')).toBe(1)
  crashing.window.destroy()
  await expect.poll(() => mainLamp.listenerCount('switched')).toBe(0)
  host.window.destroy()
})

test('a page cannot send requests in the name of another', async () => {
  const warnings = vi.spyOn(console, 'warn').mockReturnValue()
  const [forger, victim, host] = [await openWindow(), await openWindow(), await openWindow()]
  const heard = vi.fn()
  mainLamp.on('switched', heard)
  host.lamp.on('switched', heard)
  await forger.visitor.forge(victim.id)
  await forger.visitor.forge(victim.id, host.id)
  await host.lamp.observers()
  expect(heard).not.toHaveBeenCalled()
  expect(warnings).toHaveBeenCalledTimes(2)
  for (const { window } of [forger, victim, host]) window.destroy()
})
