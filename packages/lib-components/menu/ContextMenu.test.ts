// @vitest-environment jsdom
import { mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import ContextMenu from './ContextMenu.vue'

const entries = [
  { id: 'open', name: 'Open', onClick: { exec: 'open', args: 7 } },
  { id: 'idle', label: 'Idle' },
  { id: 'off', name: 'Off', disabled: true, onClick: { exec: 'open' } },
]

beforeEach(() => {
  vi.useFakeTimers()
  document.body.innerHTML =
    '<button id="toggle"><b id="child"><i id="grandchild"></i></b></button><p id="elsewhere"></p>'
})
afterEach(() => vi.useRealTimers())

function show() {
  const open = vi.fn()
  const onBlur = vi.fn()
  const location = { top: 0, left: 0 }
  const props = { location, width: 100, entries, target: { open }, blurExclusion: 'toggle', onBlur }
  return { menu: mount(ContextMenu, { attachTo: document.body, props }), open, onBlur }
}

test.each([
  { clicked: 'open', calls: 1, blurs: 0 },
  { clicked: 'idle', calls: 0, blurs: 0 },
  { clicked: 'off', calls: 0, blurs: 1 },
  { clicked: 'menu', calls: 0, blurs: 0 },
  { clicked: 'toggle', calls: 0, blurs: 0 },
  { clicked: 'child', calls: 0, blurs: 0 },
  { clicked: 'grandchild', calls: 0, blurs: 1 },
  { clicked: 'elsewhere', calls: 0, blurs: 1 },
])('a click on "$clicked" runs $calls actions and emits blur $blurs times', ({ clicked, calls, blurs }) => {
  const { menu, open, onBlur } = show()
  menu.element.id = 'menu'
  vi.runAllTimers()
  document.getElementById(clicked)!.click()
  expect(open.mock.calls).toEqual(Array(calls).fill([7]))
  expect(onBlur).toHaveBeenCalledTimes(blurs)
  menu.unmount()
})

test('works with the keyboard without taking the focus', () => {
  const { menu, open, onBlur } = show()
  vi.runAllTimers()
  const field = document.getElementById('toggle')!
  field.focus()
  const heard: string[] = []
  const ariaNotify = vi.fn<(text: string) => void>()
  Object.assign(menu.element, { ariaNotify })
  field.addEventListener('keyup', ({ key }) => heard.push(key))
  for (const key of ['Enter', 'ArrowDown', 'ArrowUp', 'ArrowDown', 'Enter', 'Escape', 'x']) {
    for (const type of ['keydown', 'keyup']) field.dispatchEvent(new KeyboardEvent(type, { key, bubbles: true }))
  }
  expect(open.mock.calls).toEqual([[7]])
  expect(onBlur).toHaveBeenCalledOnce()
  expect(document.activeElement).toBe(field)
  expect(ariaNotify.mock.calls.flat()).toEqual(['Open', 'Idle', 'Open'])
  expect(heard.filter((key) => !/Arrow|Escape/.test(key))).toEqual(['Enter', 'x'])
  menu.unmount()
})

test('listens from the next tick until it is unmounted', () => {
  const { menu, onBlur } = show()
  const turnAway = () => {
    document.body.click()
    window.dispatchEvent(new Event('blur'))
    window.dispatchEvent(new Event('resize'))
  }
  turnAway()
  vi.runAllTimers()
  turnAway()
  menu.unmount()
  turnAway()
  expect(onBlur).toHaveBeenCalledTimes(3)

  const listen = vi.spyOn(document.body, 'addEventListener')
  show().menu.unmount()
  vi.runAllTimers()
  expect(listen).not.toHaveBeenCalled()
})
