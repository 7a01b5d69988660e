import type { Scope } from '@orvelle/lib-base/scope.ts'
import type { InjectedChatMessage } from '@orvelle/lib-ipc/contracts/types/chat.ts'

/** The events on the page's window by which scripts and the standalone mode drive the chat, with their details. */
interface PageEvents {
  chatMessageInjected: InjectedChatMessage
  chatMessageShared: { message: unknown; timestamp: string }
  showChat: { visibility: boolean; room?: string; readOnly?: boolean; focus?: boolean; timestamp: number }
  mockJitsiMessage: { message: unknown; timestamp: number }
  roomChanged: { roomId: string; roomName: string; timestamp: number }
  readOnlyModeChanged: { readOnly: boolean; reason: string; timestamp: number }
  networkStatusChanged: { connected: boolean; timestamp: number }
}

export function emitPageEvent<Name extends keyof PageEvents>(name: Name, detail: PageEvents[Name]): void {
  dispatchEvent(new CustomEvent(name, { detail }))
}

export function onPageEvent<Name extends keyof PageEvents>(
  { signal }: Scope,
  name: Name,
  listener: (detail: PageEvents[Name]) => void,
): void {
  addEventListener(name, (event) => listener((event as CustomEvent<PageEvents[Name]>).detail), { signal })
}
