import type { End } from '@orvelle/lib-base/scope.ts'
import { pageChannel } from '../process/page-channel.ts'
import type { HubMessages, HubRequests, PageMessages } from './chat-channels.ts'

/** The arguments of a message that the hub sends to that page. */
export type PageMessage<Page extends keyof PageMessages, Channel extends keyof PageMessages[Page]> = Extract<
  PageMessages[Page][Channel],
  unknown[]
>

/** One page's typed channels to the chat hub of the main process. */
export class ChatHubClient<Page extends keyof PageMessages> {
  send<Channel extends keyof HubMessages>(channel: Channel, ...args: HubMessages[Channel]): void {
    pageChannel()!.send(channel, ...args)
  }

  ask<Channel extends keyof HubRequests>(
    channel: Channel,
    ...args: Parameters<HubRequests[Channel]>
  ): Promise<ReturnType<HubRequests[Channel]>> {
    return pageChannel()!.invoke(channel, ...args)
  }

  on<Channel extends keyof PageMessages[Page] & string>(
    channel: Channel,
    listener: (...args: PageMessage<Page, Channel>) => void,
  ): End {
    const receive = (_event: unknown, ...args: unknown[]) => listener(...(args as PageMessage<Page, Channel>))
    pageChannel()!.on(channel, receive)
    return () => pageChannel()!.off(channel, receive)
  }
}
