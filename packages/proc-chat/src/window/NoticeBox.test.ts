// @vitest-environment jsdom
import { mount } from '@vue/test-utils'
import { createPinia } from 'pinia'
import { expect, onTestFinished, test, vi } from 'vitest'
import { nextTick } from 'vue'
import { useNotices } from '../stores/notices.ts'
import NoticeBox from './NoticeBox.vue'

test.each([
  ['textarea', [false, false, true]],
  ['button', [true, true, true]],
])('an alert over a focused %s takes keys after 100, 650 and 750 ms: %j', async (element, expected) => {
  vi.useFakeTimers()
  HTMLDialogElement.prototype.showModal = () => {} // jsdom has none.
  document.body.innerHTML = `<${element}></${element}>`
  document.querySelector<HTMLElement>(element)!.focus()
  const box = mount(NoticeBox, { global: { plugins: [createPinia()] } })
  onTestFinished(() => {
    box.unmount()
    vi.useRealTimers()
  })
  useNotices().alert('Failed to send file "plan.pdf".')
  await nextTick()
  const takesKey = (afterMs: number) => {
    vi.advanceTimersByTime(afterMs)
    const press = new KeyboardEvent('keydown', { key: ' ', bubbles: true, cancelable: true })
    return box.get('button').element.dispatchEvent(press)
  }
  expect([100, 650, 750].map(takesKey)).toEqual(expected)
})
