import { defineService } from '../rpc/service-descriptor.ts'
import { windowHosted } from '../rpc/window-hosted.ts'
import type { ApiToken, UserProfile } from './types/accounts.ts'
import type { Friendship } from './types/collaborators.ts'
import type { OrvelleRecord } from './types/rooms.ts'
import type { SessionFeedbackRecord } from './types/session.ts'

/** The cloud's data. Subscribers pass an IPC channel and their WebContents id, or null in the main process. */
export interface Firebase {
  saveUserDataInFirestore(profile: UserProfile): Promise<void>
  fetchUserDataFromFirestore(user: UserProfile): Promise<UserProfile | null>
  createOrvelle(user: UserProfile, name: string, password?: string, ephemeral?: boolean): Promise<OrvelleRecord>
  isValidInviteId(inviteId: string): Promise<boolean>
  updateOrvelle(orvelle: OrvelleRecord, user: UserProfile): Promise<void>
  /** Removes the user from the room's members. */
  deleteOrvelle(orvelle: OrvelleRecord, user: UserProfile): Promise<void>
  sendEmailInvites(emails: string[], inviteLink: string, inviteId: string, inviterName: string): Promise<void>
  subscribeToOrvelles(channel: string, webContentsId: number | null, user: UserProfile): Promise<void>
  unsubscribeFromOrvelles(channel: string, webContentsId: number | null): Promise<void>
  subscribeToUserPresence(channel: string, webContentsId: number | null, user: UserProfile): Promise<void>
  unsubscribeFromUserPresence(channel: string, webContentsId: number | null): Promise<void>
  fetchOrvellesOfUser(user: UserProfile): Promise<OrvelleRecord[]>
  /** Returns the invite id. */
  generateOrvelleInvite(orvelle: OrvelleRecord, user: UserProfile): Promise<string>
  /** Makes the user a member of the room that the invite opens. */
  applyOrvelleInvite(inviteId: string, user: UserProfile): Promise<{ orvelle?: OrvelleRecord }>
  /** Takes a data URL and returns the URL of the stored picture. */
  uplodUserImage(user: UserProfile, picture: string): Promise<string>
  enableUserPresence(user: UserProfile, deviceId: string): Promise<void>
  disableUserPresence(): Promise<void>
  changePresenceStatus(status: 'online' | 'offline'): Promise<void>
  collectSessionFeedback(feedback: SessionFeedbackRecord): Promise<void>
  requestFriend(user: UserProfile, friendUid: string): Promise<Friendship>
  answerFriendRequest(user: UserProfile, requesterUid: string, answer: 'accepted' | 'rejected'): Promise<Friendship>
  /** Returns the call's room. */
  callUser(call: { caller: UserProfile; callee: string; expirationTimeout: number }): Promise<OrvelleRecord>
  confirmCall(user: UserProfile, callId: string): Promise<void>
  cancelCall(user: UserProfile, callId: string): Promise<void>
  acceptCall(user: UserProfile, callerUid: string, callId: string): Promise<void>
  declineCall(user: UserProfile, callerUid: string, callId: string): Promise<void>
  inviteUserWithEmail(user: UserProfile, email: string): Promise<unknown>
  requestNewAPIToken(user: UserProfile, note: string): Promise<ApiToken>
  getAllAPITokens(user: UserProfile): Promise<ApiToken[]>
  revokeAPIToken(user: UserProfile, tokenId: string): Promise<unknown>
  disableRealTimeDatabase(): Promise<void>
  enableRealTimeDatabase(): Promise<void>
  getFirebaseEnv(): Promise<'dev' | 'prod'>
  keepAliveResourceAllocation(orvelleId: string, endpointId: string): Promise<void>
  cleanupResourceAllocation(orvelleId: string, endpointId: string): Promise<void>
}

export const firebase = defineService<Firebase>('firebase', {
  saveUserDataInFirestore: 'function',
  fetchUserDataFromFirestore: 'function',
  createOrvelle: 'function',
  isValidInviteId: 'function',
  updateOrvelle: 'function',
  deleteOrvelle: 'function',
  sendEmailInvites: 'function',
  subscribeToOrvelles: 'function',
  unsubscribeFromOrvelles: 'function',
  subscribeToUserPresence: 'function',
  unsubscribeFromUserPresence: 'function',
  fetchOrvellesOfUser: 'function',
  generateOrvelleInvite: 'function',
  applyOrvelleInvite: 'function',
  uplodUserImage: 'function',
  enableUserPresence: 'function',
  disableUserPresence: 'function',
  changePresenceStatus: 'function',
  collectSessionFeedback: 'function',
  requestFriend: 'function',
  answerFriendRequest: 'function',
  callUser: 'function',
  confirmCall: 'function',
  cancelCall: 'function',
  acceptCall: 'function',
  declineCall: 'function',
  inviteUserWithEmail: 'function',
  requestNewAPIToken: 'function',
  getAllAPITokens: 'function',
  revokeAPIToken: 'function',
  disableRealTimeDatabase: 'function',
  enableRealTimeDatabase: 'function',
  getFirebaseEnv: 'function',
  keepAliveResourceAllocation: 'function',
  cleanupResourceAllocation: 'function',
})

export const firebaseClient = windowHosted(firebase, 'db')
