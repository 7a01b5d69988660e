import { type ChildProcess, spawn } from 'node:child_process'
import { EventEmitter } from 'node:events'
import { startCloud } from '@orvelle/cloud/cloud.ts'
import { makeFolder } from '@orvelle/cloud/testing/test-cloud.ts'
import type { InstallationSettings } from '@orvelle/lib-ipc/settings/installation-settings.ts'
import { findFreePort } from '@orvelle/services-common/find-free-port.ts'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { restartAfterCrash } from '../desktop-app/src/restart-after-crash.ts'
import { startLocalServices } from './start-local-services.ts'

vi.mock('node:child_process', () => ({ spawn: vi.fn() }))
vi.mock('../desktop-app/src/restart-after-crash.ts')

const runCloud = (folder: string, port: number) => startCloud({ folder, port, conferenceAddress: 'http://127.0.0.1:1' })
const startAt = (localServicesFolder: string, cloudPort: number) =>
  startLocalServices({ localServicesFolder, cloudPort, conferencePort: 0 } as InstallationSettings)

/** The processes that were started, which do nothing but what a test has them do. */
let services: (EventEmitter & { exitCode: number | null; stderr: EventEmitter })[]
beforeEach(() => {
  services = []
  vi.mocked(spawn).mockImplementation(() => {
    const state = { exitCode: null, signalCode: null, stderr: new EventEmitter() }
    services.push(Object.assign(new EventEmitter(), state))
    return services.at(-1) as unknown as ChildProcess
  })
})

test("another instance's cloud is used, and replaced when it ends, as soon as the disk has space", async () => {
  const print = vi.spyOn(process.stdout, 'write')
  const folder = makeFolder()
  const { port, close } = await runCloud(folder, 0)
  const start = startAt(folder, port)
  // On a full machine, the application can load its code for longer than a server may take to answer.
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 11_000)
  expect(await start).toMatchObject({ cloudPort: port })
  expect(print.mock.calls).toEqual([[expect.stringMatching(/^Local cloud ready .* outbox.*\n$/)]])
  expect(services).toEqual([])
  await close()
  await expect.poll(() => services.length).toBe(1)
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  for (const expected of [2, 3]) {
    services.at(-1)!.emit('exit', 1, null)
    await expect.poll(() => vi.getTimerCount()).toBe(1)
    vi.advanceTimersByTime(5000)
    expect(services.length).toBe(expected)
  }
})

test('a cloud that fails at its start says why', async () => {
  const start = startAt(makeFolder(), await findFreePort())
  await expect.poll(() => services.length).toBe(1)
  const [service] = services
  service!.stderr.emit('data', "The local cloud can't run: the disk is full\n")
  service!.exitCode = 1
  setTimeout(() => service!.emit('close'), 100)
  await expect(start).rejects.toThrow("The local cloud can't run: the disk is full")
})

test('a port that another user takes during the start or after a crash is given up', async () => {
  const folder = makeFolder()
  const wanted = await findFreePort()
  const start = startAt(folder, wanted)
  await expect.poll(() => services.length).toBe(1)
  const others = await runCloud(makeFolder(), wanted)
  onTestFinished(others.close)
  services[0]!.exitCode = 1
  setTimeout(() => services[0]!.emit('close'), 100)
  await expect.poll(() => services.length).toBe(2)
  const own = await runCloud(folder, wanted + 10)
  expect(await start).toMatchObject({ cloudPort: wanted + 10 })

  await own.close()
  const thief = await runCloud(makeFolder(), wanted + 10)
  onTestFinished(thief.close)
  services[1]!.emit('exit', null, 'SIGKILL')
  await expect.poll(() => vi.mocked(restartAfterCrash).mock.calls.length).toBe(1)
  expect(services.length).toBe(2)
})

test("where another user's cloud has the port, all instances and later starts use the same other one", async () => {
  const others = await runCloud(makeFolder(), 0)
  const folder = makeFolder()
  const starts = [startAt(folder, others.port), startAt(folder, others.port)]
  await expect.poll(() => services.length).toBe(2)
  const [port] = vi.mocked(spawn).mock.calls.map(([, args]) => Number(/--port=(\d+)/.exec(args.join(' '))![1]))
  const own = await runCloud(folder, port!)
  onTestFinished(own.close)
  expect(port).not.toBe(others.port)
  expect(await Promise.all(starts)).toMatchObject([{ cloudPort: port }, { cloudPort: port }])
  await others.close()
  expect(await startAt(folder, others.port)).toMatchObject({ cloudPort: port })
})
