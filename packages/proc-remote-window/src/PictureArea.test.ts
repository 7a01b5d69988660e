// @vitest-environment jsdom
import { WindowMode } from '@orvelle/lib-ipc/contracts/types/surfaces.ts'
import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import PictureArea from './PictureArea.vue'

vi.mock('./use-zoom-factor.ts', () => ({ useZoomFactor: () => ({ value: 1 }) }))

test('the return of a pointer that a teammate has borrowed is no move of its user', async () => {
  const send = vi.fn()
  const picture = mount(PictureArea, { props: { mode: WindowMode.CONTROL, send } })
  const moves = () => send.mock.calls.filter(([name]) => name === 'onmousemove').length
  await picture.trigger('mousemove', { screenX: 30, screenY: 20 })
  await picture.trigger('mouseleave')
  await picture.trigger('mousemove', { screenX: 30, screenY: 20 })
  expect(moves()).toBe(1)
  await picture.trigger('mousemove', { screenX: 30, screenY: 21 })
  expect(moves()).toBe(2)
})

test('a drag counts from the picture as it was at the press, although it resizes what that shows', async () => {
  const send = vi.fn()
  const picture = mount(PictureArea, { props: { mode: WindowMode.CONTROL, send }, attachTo: document.body })
  const size = vi.spyOn(picture.element, 'getBoundingClientRect')
  const positionAt = async (event: string, x: number, width: number) => {
    size.mockReturnValue(new DOMRect(0, 0, width, 100))
    await picture.trigger(event, { clientX: x, screenX: x })
    return (send.mock.lastCall![1] as { position: { x: number } }).position.x
  }
  expect(await positionAt('mousedown', 100, 400)).toBe(0.25)
  expect(await positionAt('mousemove', 200, 800)).toBe(0.5)
  expect(await positionAt('mouseup', 200, 800)).toBe(0.5)
  expect(await positionAt('mousemove', 400, 800)).toBe(0.5)

  await positionAt('mousedown', 400, 800) // Its release on another workspace is told to nobody.
  expect(await positionAt('mousedown', 100, 400)).toBe(0.25)
})
