import type { Emits } from '@orvelle/lib-base/emitter.ts'
import { defineService } from '../rpc/service-descriptor.ts'
import { windowHosted } from '../rpc/window-hosted.ts'
import type { LoginMethod, UserManagementRequest, UserProfile } from './types/accounts.ts'

/** The event names contain the user's id. The host starts watching when a listener is added. */
type UserEvents = {
  [emailVerified: `email-verified:${string}`]: [uid: string]
  [userManagement: `user-management:${string}`]: [request: UserManagementRequest]
}

/** Signs the user in and out. Every operation that returns a profile also notifies the profile's subscribers. */
export interface FirebaseAuth extends Emits<UserEvents> {
  /** Subscribers pass an IPC channel and their WebContents id, or null in the main process. */
  subscribeToUserProfile(channel: string, webContentsId: number | null): Promise<void>
  unsubscribeFromUserProfile(channel: string, webContentsId: number | null): Promise<void>
  detectLoggedInUser(): Promise<UserProfile | null>
  signInWithExternalAuthProvider(providerId: string, loginPage: string, userName?: string): Promise<UserProfile>
  /** Passes the id of the token that an external login page stored in the cloud. */
  authCredentialsReceived(loginTokenId: string): Promise<void>
  cancelWaitingForLoginToken(): Promise<void>
  /** Returns undefined if the address has no account. */
  fetchSignInMethodsForEmail(email: string): Promise<LoginMethod | undefined>
  signInWithEmail(email: string, password: string): Promise<UserProfile>
  signUpWithEmail(email: string, password: string, name: string): Promise<UserProfile>
  passwordReset(email: string): Promise<void>
  signOut(): Promise<void>
  /** Returns whether the mail was sent. */
  sendEmailVerification(): Promise<boolean>
}

export const firebaseAuth = defineService<FirebaseAuth>('firebase-auth', {
  subscribeToUserProfile: 'function',
  unsubscribeFromUserProfile: 'function',
  on: 'event-function',
  removeAllListeners: 'event-function',
  detectLoggedInUser: 'function',
  signInWithExternalAuthProvider: 'function',
  authCredentialsReceived: 'function',
  cancelWaitingForLoginToken: 'function',
  fetchSignInMethodsForEmail: 'function',
  signInWithEmail: 'function',
  signUpWithEmail: 'function',
  passwordReset: 'function',
  signOut: 'function',
  sendEmailVerification: 'function',
})

export const firebaseAuthClient = windowHosted(firebaseAuth, 'db')
