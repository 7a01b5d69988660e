import { defineStore } from 'pinia'
import { computed, ref, shallowRef } from 'vue'
import { type Message, withMessage } from '../messages/message.ts'

/** The listed messages and how far they are read. Neither the list nor a message ever changes in place. */
export const useConversation = defineStore('conversation', () => {
  const messages = shallowRef<readonly Message[]>([])
  /** The messages before this index are read. */
  const readCount = ref(0)
  const unreadCount = computed(() => messages.value.length - readCount.value)
  /** What the list was last asked to bring into view: a message, or without an id its end. */
  const scrollRequest = shallowRef<{ id?: string }>({})

  const find = (id: string) => messages.value.find((message) => message.id === id)

  function put(message: Message): void {
    messages.value = withMessage(messages.value, message)
  }

  function remove(id: string): void {
    const index = messages.value.findIndex((message) => message.id === id)
    if (index < 0) return
    if (index < readCount.value) readCount.value--
    messages.value = messages.value.toSpliced(index, 1)
  }

  function markAllAsRead(): void {
    readCount.value = messages.value.length
  }

  function scrollTo(id?: string): void {
    scrollRequest.value = { id }
  }

  return { messages, readCount, unreadCount, scrollRequest, find, put, remove, markAllAsRead, scrollTo }
})
