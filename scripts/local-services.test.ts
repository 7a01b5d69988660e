import { type ChildProcess, spawn } from 'node:child_process'
import { EventEmitter } from 'node:events'
import { startCloud } from '@orvelle/cloud/cloud.ts'
import { makeFolder } from '@orvelle/cloud/testing/test-cloud.ts'
import type { InstallationSettings } from '@orvelle/lib-ipc/settings/installation-settings.ts'
import { findFreePort } from '@orvelle/services-common/find-free-port.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startLocalServices } from './local-services.ts'

vi.mock('node:child_process', () => ({ spawn: vi.fn(() => ({ stderr: { on() {} }, once() {} })) }))

test('a start prints where the mails are of the cloud that another instance runs, and replaces it when it ends', async () => {
  const print = vi.spyOn(process.stdout, 'write')
  const folder = makeFolder()
  const { port, close } = await startCloud({ folder, port: 0, conferenceAddress: 'http://127.0.0.1:1' })
  startLocalServices({ localServicesFolder: folder, cloudPort: port, conferencePort: 0 } as InstallationSettings)
  await expect.poll(() => print.mock.calls).toEqual([[expect.stringMatching(/^Local cloud ready .* outbox.*\n$/)]])
  expect(spawn).not.toHaveBeenCalled()
  await close()
  await expect.poll(() => vi.mocked(spawn).mock.calls.length).toBe(1)
})

test.each([
  ['a cloud that a full disk has ended starts again as soon as there is space', 3600_000, 5000],
  ['a cloud that fails from the start is tried again every minute', 0, 60_000],
])('%s', async (_title, ranForMs, retriedAfterMs) => {
  const starts: EventEmitter[] = []
  vi.mocked(spawn).mockImplementation(() => {
    starts.push(Object.assign(new EventEmitter(), { stderr: new EventEmitter() }))
    return starts.at(-1) as ChildProcess
  })
  const settings = { localServicesFolder: makeFolder(), cloudPort: await findFreePort(), conferencePort: 0 }
  startLocalServices(settings as InstallationSettings)
  await expect.poll(() => starts.length).toBe(1)
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  vi.advanceTimersByTime(ranForMs)
  for (const expected of [2, 3, 4]) {
    starts.at(-1)!.emit('exit', 1, null)
    vi.advanceTimersByTime(retriedAfterMs)
    expect(starts.length).toBe(expected)
  }
})
