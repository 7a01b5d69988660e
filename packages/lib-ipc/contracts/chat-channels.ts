/** One-way messages from the session window to the chat hub of the main process. */
export type SessionToChatMessages = {
  'session-started': [orvelleId: string]
  'session-ended': []
}

/** Requests from the session window to the chat hub, each with its answer. */
export interface SessionToChatRequests {
  'hide-chat-window': void
  'toggle-chat-window': { visible: boolean; error?: string }
}

/** One-way messages from the main process to the session window. */
export type ChatToSessionMessages = {
  'chat-window-hidden': []
  'chat-window-shown': []
  'chat-unread-count-updated': [count: number]
  sendChatMessage: [request: { message?: string; messageId?: string }]
}
