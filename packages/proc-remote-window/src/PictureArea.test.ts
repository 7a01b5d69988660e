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
