import { spawn } from 'node:child_process'
import { startCloud } from '@orvelle/cloud/cloud.ts'
import { makeFolder } from '@orvelle/cloud/testing/test-cloud.ts'
import type { InstallationSettings } from '@orvelle/lib-ipc/settings/installation-settings.ts'
import { expect, test, vi } from 'vitest'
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
