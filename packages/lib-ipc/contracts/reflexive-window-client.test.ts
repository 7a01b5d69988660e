import { afterEach, expect, test, vi } from 'vitest'
import { ReflexiveWindowClient } from './reflexive-window-client.ts'

const invoke = vi.fn()
const ownWindow = new ReflexiveWindowClient()
vi.stubGlobal('ipcRenderer', { invoke })
afterEach(() => invoke.mockReset())

test('a request resolves or rejects with the result from the main process', async () => {
  invoke.mockResolvedValueOnce({ result: 'success', data: 1.5 })
  expect(await ownWindow.getZoomFactor()).toBe(1.5)
  invoke.mockResolvedValueOnce({ result: 'failure', error: 'No window found' })
  await expect(ownWindow.minimize()).rejects.toThrow('No window found')
})

test('a window moves at once unless its page asks for an animation', async () => {
  invoke.mockResolvedValue({ result: 'success' })
  await ownWindow.setBounds({ x: 5 })
  expect(invoke).toHaveBeenCalledWith('reflexive-setBounds', { bounds: { x: 5 }, animate: false })
})
