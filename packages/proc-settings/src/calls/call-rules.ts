import type { CallEntry, CallRecord } from '@orvelle/lib-ipc/contracts/types/collaborators.ts'

type CalleeStatus = CallRecord['users'][string]['status']

/** The caller has neither confirmed nor cancelled the call. */
export const isPending = ({ call }: CallEntry) => call.status === 'pending'

export const hasCallee = ({ call }: CallEntry, status: CalleeStatus) =>
  Object.values(call.users).some((callee) => callee.status === status)

export const waitsFor = ({ call }: CallEntry, uid: string) => call.users[uid]?.status === 'pending'

/** The user has accepted the call on this device, and the caller has confirmed it. */
export function isConnectedOn({ call }: CallEntry, uid: string, deviceId: string): boolean {
  const answer = call.users[uid]
  return call.status === 'accepted' && answer?.status === 'accepted' && answer.deviceId === deviceId
}

export function shouldRing(incoming: CallEntry[], outgoing: CallEntry | null, uid: string): boolean {
  if (outgoing && isPending(outgoing) && hasCallee(outgoing, 'pending')) return true
  return incoming.some((entry) => entry.call.status !== 'user-cancelled' && waitsFor(entry, uid))
}
