export const SessionConnectionState = {
  NOT_CONNECTED: 'NOT_CONNECTED',
  CONNECTING: 'CONNECTING',
  CONNECTED: 'CONNECTED',
  DISCONNECTING: 'DISCONNECTING',
} as const
export type SessionConnectionState = (typeof SessionConnectionState)[keyof typeof SessionConnectionState]
