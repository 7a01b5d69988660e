import { useScope } from '@orvelle/lib-components/use-scope.ts'
import { defineStore } from 'pinia'
import * as v from 'valibot'
import { logger } from '../logger.ts'
import { mayChange, withTexts } from '../messages/merge.ts'
import { externalMessage } from '../messages/message.ts'
import { readRecord, type ReceivedChange } from '../messages/read-record.ts'
import { useConversation } from './conversation.ts'
import { useDelivery } from './delivery.ts'
import { useHistory } from './history.ts'
import { useIdentity } from './identity.ts'
import { useIncomingFiles } from './incoming-files.ts'
import { usePreferences } from './preferences.ts'

const changeDelayMs = 50

/** Everything that enters the list from outside this window's composer. */
export const useInbox = defineStore('inbox', () => {
  const scope = useScope()
  const conversation = useConversation()
  const delivery = useDelivery()
  const history = useHistory()
  const identity = useIdentity()
  const incomingFiles = useIncomingFiles()
  const preferences = usePreferences()

  function takeBatch(records: unknown[]): void {
    void history.inTurn(() => {
      const received = records.flatMap((record) => readRecord(record) ?? [])
      const count = records.length - received.length
      if (count > 0) logger.warn('Dropped chat records that did not parse', { count })

      const isDeleted = (id: string) => delivery.isChanging(id) && !conversation.find(id)
      const texts = received.filter((item) => item.kind === 'text').filter(({ id }) => !isDeleted(id))
      if (texts.length > 0) {
        conversation.messages = withTexts(conversation.messages, texts, identity.sessionId)
        history.saveSoon()
      }
      for (const part of received.filter((item) => item.kind === 'file')) incomingFiles.take(part)
      const changes = received.filter((item) => item.kind === 'edit' || item.kind === 'deletion')
      if (changes.length > 0) scope.after(changeDelayMs, () => changes.forEach(takeChange))
    })
  }

  function takeChange(change: ReceivedChange): void {
    delivery.takeEcho(change)
    if (change.kind === 'edit' && delivery.isChanging(change.id)) return
    void history.inTurn(async () => {
      const { kind, id, from } = change
      const message = conversation.find(id)
      if (!message) return
      if (!mayChange(message, change)) return logger.warn("Dropped a change to another's message", { kind, id, from })
      if (kind === 'edit') {
        conversation.put({ ...message, text: change.text, isEdited: true })
        return history.saveSoon()
      }
      const storage = history.storage()
      conversation.remove(id)
      incomingFiles.dropFilesOf(id)
      await history.deleteFilesOf(message)
      if (!preferences.autoSaveEnabled) return
      await history.saveAll()
      await logger.errorIfFails('Error saving messages after deletion', storage.deleteMessage(message))
    })
  }

  function takeInjected(input: unknown): void {
    const { success, output } = v.safeParse(externalMessage, input)
    if (!success) return
    void history.inTurn(async () => {
      conversation.scrollTo()
      await history.add(output)
    })
  }

  /** Unlike an injected message, it is saved only with the whole list. */
  function takeExternal(input: unknown): void {
    const { success, output } = v.safeParse(externalMessage, input)
    if (success) void history.inTurn(() => conversation.put(output))
  }

  return { takeBatch, takeChange, takeInjected, takeExternal }
})
