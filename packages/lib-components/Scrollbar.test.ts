// @vitest-environment jsdom
import { mount } from '@vue/test-utils'
import PerfectScrollbar from 'perfect-scrollbar'
import { expect, test, vi } from 'vitest'
import Scrollbar from './Scrollbar.vue'

const size = vi.hoisted(() => ({ containerHeight: 100, contentHeight: 100 }))
vi.mock('perfect-scrollbar', () => ({
  default: vi.fn(
    class {
      containerHeight = size.containerHeight
      contentHeight = size.contentHeight
      scrollbarX = {}
      scrollbarY = {}
      update = vi.fn(() => Object.assign(this, size))
      destroy = vi.fn()
    },
  ),
}))
const widgets = vi.mocked(PerfectScrollbar).mock

test('emits once when its content starts to overflow and once when it stops', () => {
  const scrollbar = mount(Scrollbar)
  for (const [containerHeight, contentHeight] of [
    [100, 150],
    [100, 200],
    [0, 200],
    [100, 150],
    [100, 100],
  ]) {
    Object.assign(size, { containerHeight, contentHeight })
    scrollbar.vm.update()
  }
  expect(scrollbar.emitted('contentStartedOverflowing')).toHaveLength(2)
  expect(scrollbar.emitted('contentStoppedOverflowing')).toHaveLength(2)
})

test('keeps the class that shows the scrollbars when its bound class changes', async () => {
  const scrollbar = mount(Scrollbar)
  scrollbar.element.classList.add('ps') // As the widget does.
  await scrollbar.setProps({ alwaysVisible: true })
  await expect.poll(() => scrollbar.classes()).toContain('ps')
})

test('is rebuilt only when the settings differ, and never while shouldInit is false', async () => {
  const scrollbar = mount(Scrollbar, { props: { settings: { wheelSpeed: 1 } } })
  const built = widgets.results.length
  const last = () => widgets.results.at(-1)!.value as PerfectScrollbar
  await scrollbar.setProps({ settings: { wheelSpeed: 1 } })
  expect(widgets.results).toHaveLength(built)
  await scrollbar.setProps({ settings: { wheelSpeed: 2 } })
  expect(widgets.results).toHaveLength(built + 1)

  await scrollbar.setProps({ shouldInit: false })
  expect(last().destroy).toHaveBeenCalledOnce()
  vi.mocked(last().update).mockClear()
  scrollbar.vm.update()
  expect(last().update).not.toHaveBeenCalled()
  await scrollbar.setProps({ shouldInit: true })
  expect(widgets.results).toHaveLength(built + 2)
})

test('measures again after the window has stopped resizing, until it is unmounted', () => {
  vi.useFakeTimers()
  const scrollbar = mount(Scrollbar, { props: { alwaysVisible: true } })
  const widget = widgets.results.at(-1)!.value as PerfectScrollbar
  const resize = () => window.dispatchEvent(new Event('resize'))
  resize()
  vi.advanceTimersByTime(299)
  resize()
  vi.advanceTimersByTime(299)
  expect(widget.update).not.toHaveBeenCalled()
  vi.advanceTimersByTime(1)
  expect(widget.update).toHaveBeenCalledOnce()

  resize()
  scrollbar.unmount()
  resize()
  vi.runAllTimers()
  expect(widget.update).toHaveBeenCalledOnce()
  vi.useRealTimers()
})
