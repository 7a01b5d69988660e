import { DataChannelEvent, type PeerMessage } from './peer-message.ts'

/** ANY takes the direct channel while it is open; BRIDGE always takes the audio/video conference. */
export const MessageRoute = { ANY: 0, BRIDGE: 1 } as const
export type MessageRoute = (typeof MessageRoute)[keyof typeof MessageRoute]

const bridgeOnly: ReadonlySet<DataChannelEvent> = new Set([
  DataChannelEvent.WINDOW_BOUNDS_EVENT,
  DataChannelEvent.PAIRSHELL_WINDOW_EVENT,
  DataChannelEvent.DATA_CHANNEL_DESCRIPTION_EVENT,
  DataChannelEvent.DATA_CHANNEL_CANDIDATE_EVENT,
])

/** For a message to one member. What is for all, such as a terminal's output, is broadcast over the bridge. */
export const routeOf = ({ event }: PeerMessage): MessageRoute =>
  bridgeOnly.has(event) ? MessageRoute.BRIDGE : MessageRoute.ANY
