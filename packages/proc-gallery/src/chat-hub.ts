import type {
  ChatToSessionMessages,
  SessionToChatMessages,
  SessionToChatRequests,
} from '@orvelle/lib-ipc/contracts/chat-channels.ts'
import { pageChannel } from '@orvelle/lib-ipc/rpc/page-channel.ts'
import type { End } from '@orvelle/lib-ipc/rpc/transport.ts'

/** The typed channels between this window and the chat hub of the main process. */
export const chatHub = {
  send<Channel extends keyof SessionToChatMessages>(channel: Channel, ...args: SessionToChatMessages[Channel]): void {
    pageChannel()!.send(channel, ...args)
  },

  ask<Channel extends keyof SessionToChatRequests>(channel: Channel): Promise<SessionToChatRequests[Channel]> {
    return pageChannel()!.invoke(channel)
  },

  on<Channel extends keyof ChatToSessionMessages>(
    channel: Channel,
    listener: (...args: ChatToSessionMessages[Channel]) => void,
  ): End {
    const receive = (_event: unknown, ...args: unknown[]) => listener(...(args as ChatToSessionMessages[Channel]))
    pageChannel()!.on(channel, receive)
    return () => pageChannel()!.off(channel, receive)
  },
}
