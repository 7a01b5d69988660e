import { Scope } from '@orvelle/lib-base/scope.ts'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { startForcedUpdate } from './forced-update.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

async function open(managedUrl?: string) {
  const downloads: { progress: (percent: number) => void; end: (isDownloaded: boolean) => void }[] = []
  const steps = {
    installUpdate: vi.fn(async () => false),
    openExternal: vi.fn(),
    goOnUnlessForced: vi.fn(async () => false),
  }
  const view = startForcedUpdate(new Scope(), {
    ...steps,
    managedUpdateUrl: () => Promise.resolve(managedUrl),
    checkIfUpdateAvailable: () => Promise.resolve(null),
    download: (progress) => new Promise((end) => downloads.push({ progress, end })),
  })
  const labelAfter = async (act: () => unknown, waitMs = 0) => {
    act()
    await vi.advanceTimersByTimeAsync(waitMs)
    return view.label.value
  }
  await vi.advanceTimersByTimeAsync(0)
  return { ...view, ...steps, downloads, labelAfter }
}

test('shows the progress once asked, offers a failed download again, and installs a complete one', async () => {
  const { update, hasFailed, downloads, labelAfter, installUpdate } = await open()
  expect(await labelAfter(() => downloads[0]!.progress(37.4))).toBe('Update')
  expect(await labelAfter(update)).toBe('Downloading 37%')
  expect(await labelAfter(() => downloads[0]!.end(false))).toBe('Update')
  expect(hasFailed.value).toBe(true)
  expect(await labelAfter(update)).toBe('Downloading...')
  expect(hasFailed.value).toBe(false)
  expect(await labelAfter(() => downloads[1]!.end(true))).toBe('Downloading 100%')
  expect(await labelAfter(update, 300)).toBe('Restarting...')
  expect(installUpdate).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(2000)
  expect(installUpdate).toHaveBeenCalledOnce()
  // The user has refused.
  installUpdate.mockResolvedValue(true)
  expect(await labelAfter(update, 300)).toBe('Restarting...')
  expect(await labelAfter(() => {}, 3000)).toBe('Restarting...')
  expect(installUpdate).toHaveBeenCalledTimes(2)
})

test('a failed download is tried again only while the update is required', async () => {
  const { update, downloads, labelAfter, goOnUnlessForced } = await open()
  goOnUnlessForced.mockResolvedValue(true)
  await labelAfter(() => downloads[0]!.end(false))
  await labelAfter(update)
  expect(goOnUnlessForced).toHaveBeenCalledOnce()
  expect(downloads).toHaveLength(1)
})

test('a managed installation downloads nothing and opens its own address', async () => {
  const { update, downloads, labelAfter, openExternal } = await open('https://store.example')
  expect(await labelAfter(update)).toBe('Update')
  expect(openExternal).toHaveBeenCalledWith('https://store.example')
  expect(downloads).toEqual([])
})
