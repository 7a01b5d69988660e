// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'

vi.spyOn(HTMLCanvasElement.prototype, 'getContext').mockReturnValue(null) // The emulator asks for one when it is loaded.
vi.stubGlobal('matchMedia', () => ({ addListener() {} }))
Object.assign(document, { fonts: { load: async () => {} } })
const { createEmulator, showEmulator } = await import('./emulator.ts')

async function openEmulator() {
  const terminal = createEmulator()
  await showEmulator(terminal, document.body)
  return terminal
}

test('an accented letter and an uncomposed comma are typed before the keys that follow at once', async () => {
  const terminal = await openEmulator()
  const typed: string[] = []
  terminal.onData((text) => typed.push(text))
  const field = terminal.textarea!
  const press = (key: string, keyCode: number) => field.dispatchEvent(new KeyboardEvent('keydown', { key, keyCode }))
  const compose = (name: string, data: string) => field.dispatchEvent(new CompositionEvent(name, { data }))

  press('Process', 229)
  compose('compositionstart', '')
  compose('compositionupdate', '¨')
  press('Process', 229)
  field.value = 'ë'
  compose('compositionend', 'ë')
  press('o', 79)
  press('Process', 229)
  field.value = 'ë，'
  field.dispatchEvent(new InputEvent('input', { inputType: 'insertText', data: '，', composed: true }))
  press('k', 75)
  await new Promise((resolve) => setTimeout(resolve, 10))
  expect(typed).toEqual(['ë', 'o', '，', 'k'])
})

test('a scroll event right after a reset does not stop the drawing', async () => {
  vi.spyOn(HTMLElement.prototype, 'offsetParent', 'get').mockReturnValue(document.body) // Nothing has a place in jsdom.
  const terminal = await openEmulator()
  await new Promise<void>((resolve) => terminal.write('\x1bc', resolve))
  document.querySelector('.xterm-viewport')!.dispatchEvent(new Event('scroll'))
  expect(terminal.buffer.active.viewportY).toBe(0)
})
