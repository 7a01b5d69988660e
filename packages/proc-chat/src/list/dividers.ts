import { isPendingSession, type Message } from '../messages/message.ts'

/** The index of the first message of the current session's trailing run, or -1 when there is nothing to divide. */
export function sessionDividerIndex(messages: readonly Message[], sessionId: string): number {
  if (!sessionId || isPendingSession(sessionId)) return -1
  const index = messages.findLastIndex((message) => message.sessionId !== sessionId) + 1
  return index > 0 && index < messages.length ? index : -1
}
