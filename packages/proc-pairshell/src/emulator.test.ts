// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'

vi.spyOn(HTMLCanvasElement.prototype, 'getContext').mockReturnValue(null) // The emulator asks for one when it is loaded.
const { createEmulator } = await import('./emulator.ts')

test('a scroll event right after a reset does not stop the drawing', async () => {
  vi.stubGlobal('matchMedia', () => ({ addListener() {} }))
  vi.spyOn(HTMLElement.prototype, 'offsetParent', 'get').mockReturnValue(document.body) // Nothing has a place in jsdom.
  const terminal = createEmulator()
  terminal.open(document.body)
  await new Promise<void>((resolve) => terminal.write('\x1bc', resolve))
  document.querySelector('.xterm-viewport')!.dispatchEvent(new Event('scroll'))
  expect(terminal.buffer.active.viewportY).toBe(0)
})
