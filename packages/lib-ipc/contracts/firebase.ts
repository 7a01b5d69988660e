import { type Api, call, service } from '../rpc/service-descriptor.ts'
import { windowHosted } from '../rpc/window-hosted.ts'
import type { ApiToken, UserProfile } from './types/accounts.ts'
import type { Friendship } from './types/collaborators.ts'
import type { OrvelleRecord } from './types/rooms.ts'
import type { SessionFeedbackRecord } from './types/session.ts'

/** The cloud's data. Subscribers pass an IPC channel and their WebContents id, or null in the main process. */
export const firebase = service('firebase', {
  /** Other fields stay as they are: another device may have changed them. */
  saveUserDataInFirestore: call<(changes: Partial<UserProfile> & Pick<UserProfile, 'uid'>) => Promise<void>>(),
  fetchUserDataFromFirestore: call<(user: UserProfile) => Promise<UserProfile | null>>(),
  createOrvelle:
    call<(user: UserProfile, name: string, password?: string, ephemeral?: boolean) => Promise<OrvelleRecord>>(),
  isValidInviteId: call<(inviteId: string) => Promise<boolean>>(),
  /** Returns the id of the room that the invite opens, or null without such an invite. */
  findInvitedOrvelle: call<(inviteId: string) => Promise<string | null>>(),
  updateOrvelle:
    call<(changes: Partial<OrvelleRecord> & Pick<OrvelleRecord, 'id'>, user: UserProfile) => Promise<void>>(),
  /** Removes the user from the room's members. */
  deleteOrvelle: call<(orvelle: OrvelleRecord, user: UserProfile) => Promise<void>>(),
  sendEmailInvites:
    call<(emails: string[], inviteLink: string, inviteId: string, inviterName: string) => Promise<void>>(),
  subscribeToUserPresence: call<(channel: string, webContentsId: number | null, user: UserProfile) => Promise<void>>(),
  unsubscribeFromUserPresence: call<(channel: string, webContentsId: number | null) => Promise<void>>(),
  fetchOrvellesOfUser: call<(user: UserProfile) => Promise<OrvelleRecord[]>>(),
  /** Returns the invite id. */
  generateOrvelleInvite: call<(orvelle: OrvelleRecord, user: UserProfile) => Promise<string>>(),
  /** Makes the user a member of the room that the invite opens. */
  applyOrvelleInvite: call<(inviteId: string, user: UserProfile) => Promise<{ orvelle?: OrvelleRecord }>>(),
  /** Takes a data URL and returns the URL of the stored picture. */
  uplodUserImage: call<(user: UserProfile, picture: string) => Promise<string>>(),
  enableUserPresence: call<(user: UserProfile, deviceId: string) => Promise<void>>(),
  disableUserPresence: call<() => Promise<void>>(),
  requestFriend: call<(user: UserProfile, friendUid: string) => Promise<Friendship>>(),
  answerFriendRequest:
    call<(user: UserProfile, requesterUid: string, answer: 'accepted' | 'rejected') => Promise<Friendship>>(),
  /** Returns the call's room. */
  callUser:
    call<(call: { caller: UserProfile; callee: string; expirationTimeout: number }) => Promise<OrvelleRecord>>(),
  confirmCall: call<(user: UserProfile, callId: string) => Promise<void>>(),
  cancelCall: call<(user: UserProfile, callId: string) => Promise<void>>(),
  acceptCall: call<(user: UserProfile, callerUid: string, callId: string) => Promise<void>>(),
  declineCall: call<(user: UserProfile, callerUid: string, callId: string) => Promise<void>>(),
  inviteUserWithEmail: call<(user: UserProfile, email: string) => Promise<unknown>>(),
  requestNewAPIToken: call<(user: UserProfile, note: string) => Promise<ApiToken>>(),
  getAllAPITokens: call<(user: UserProfile) => Promise<ApiToken[]>>(),
  revokeAPIToken: call<(user: UserProfile, tokenId: string) => Promise<unknown>>(),
  disableRealTimeDatabase: call<() => Promise<void>>(),
  enableRealTimeDatabase: call<() => Promise<void>>(),
  keepAliveResourceAllocation: call<(orvelleId: string, endpointId: string) => Promise<void>>(),
  cleanupResourceAllocation: call<(orvelleId: string, endpointId: string) => Promise<void>>(),

  // Served, but not called by any other process.
  subscribeToOrvelles: call<(channel: string, webContentsId: number | null, user: UserProfile) => Promise<void>>(),
  unsubscribeFromOrvelles: call<(channel: string, webContentsId: number | null) => Promise<void>>(),
  changePresenceStatus: call<(status: 'online' | 'offline') => Promise<void>>(),
  collectSessionFeedback: call<(feedback: SessionFeedbackRecord) => Promise<void>>(),
  getFirebaseEnv: call<() => Promise<'dev' | 'prod'>>(),
})
export type Firebase = Api<typeof firebase>

export const firebaseClient = windowHosted(firebase, 'db')
