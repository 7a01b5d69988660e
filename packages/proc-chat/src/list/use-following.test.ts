// @vitest-environment jsdom
import { range } from 'es-toolkit'
import { createPinia } from 'pinia'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createApp, shallowRef } from 'vue'
import { useConversation } from '../stores/conversation.ts'
import { useIdentity } from '../stores/identity.ts'
import { message } from '../testing/samples.ts'
import { useFollowing } from './use-following.ts'

vi.mock('../clients.ts', () => ({}))

test('the list follows until the user scrolls up, and then draws only the start of a flood', async () => {
  vi.useFakeTimers()
  vi.spyOn(document, 'hasFocus').mockReturnValue(true)
  vi.stubGlobal(
    'ResizeObserver',
    class {
      observe() {}
      disconnect() {}
    },
  )
  const container = Object.assign(document.createElement('div'), { scrollTo() {} })
  vi.spyOn(container, 'scrollHeight', 'get').mockReturnValue(9000)
  let list!: ReturnType<typeof useFollowing>
  const setup = () => {
    list = useFollowing(shallowRef(container))
    return () => null
  }
  const app = createApp({ setup }).use(createPinia())
  app.mount(document.createElement('div'))
  onTestFinished(() => app.unmount())

  async function grow(count: number) {
    useConversation().messages = range(count).map((id) => message(`${id}`))
    await vi.advanceTimersByTimeAsync(1000)
  }
  function scrollTo(top: number) {
    container.scrollTop = top
    list.onScroll()
  }

  await grow(50)
  scrollTo(2000) // The list's own scroll is late.
  expect(list.isFollowing.value).toBe(true)
  scrollTo(1900)
  await grow(5000)
  expect([list.isFollowing.value, list.range.end.value, useConversation().unreadCount]).toEqual([false, 300, 4950])

  useIdentity().deviceId = 'device'
  useConversation().put(message('just sent, and echoed already', { senderDeviceId: 'device' }))
  await vi.advanceTimersByTimeAsync(0)
  expect([list.isFollowing.value, useConversation().unreadCount]).toEqual([true, 0])
})
