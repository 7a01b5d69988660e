// @vitest-environment jsdom
import { expect, onTestFinished, test, vi } from 'vitest'
import { showMessageBox } from './message-box.ts'

test('a box takes no key until the typing has paused, also when it gets the keyboard later', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const finish = vi.fn()
  const texts = { title: '', message: 'Leave the room?', detail: '' }
  showMessageBox(
    { kind: 'message-box', type: 'question', ...texts, buttons: ['Yes'], defaultId: 0, checkbox: null },
    finish,
  )
  /** Returns whether the button would be pressed. */
  const press = (key: string, afterMs: number) => {
    vi.advanceTimersByTime(afterMs)
    return document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }))
  }
  expect([press(' ', 100), press('Enter', 650), press('Escape', 650)]).toEqual([false, false, false])
  expect(press('Enter', 750)).toBe(true)
  window.dispatchEvent(new Event('focus'))
  expect(press('Enter', 100)).toBe(false)
  expect(finish).not.toHaveBeenCalled()
  press('Escape', 750)
  expect(finish).toHaveBeenCalledOnce()
})
