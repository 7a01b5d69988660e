import { beforeEach, expect, test, vi } from 'vitest'
import { DesktopAppService } from './desktop-app-service.ts'

const { calls, shell } = vi.hoisted(() => {
  const calls: unknown[][] = []
  const note =
    (name: string) =>
    (...options: unknown[]) =>
      void calls.push([name, ...options])
  const others = { on: () => {}, once: () => {}, getPath: () => '', getName: () => '' }
  const app = { ...others, relaunch: note('relaunch'), quit: note('quit'), exit: note('exit') }
  return { calls, shell: { app, session: { defaultSession: { flushStorageData: note('flush') } } } }
})
vi.mock('@orvelle/shell/electron.ts', () => shell)

beforeEach(() => void (calls.length = 0))

test("the pages' data is flushed before the application exits", async () => {
  const service = new DesktopAppService()
  await service.quit()
  await service.quit(true)
  expect(calls).toEqual([['flush'], ['quit'], ['flush'], ['exit', 0]])
})

test('a restart does not follow the old link again', async () => {
  vi.spyOn(process, 'argv', 'get').mockReturnValue(['node', 'main.ts', '--orvelle-debug=gallery', 'ov://invite/1'])
  await new DesktopAppService().quitAndRelaunch()
  expect(calls).toEqual([['flush'], ['relaunch', { args: ['main.ts', '--orvelle-debug=gallery'] }], ['quit']])
})
