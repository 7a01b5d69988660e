import { defineService, type Emits } from '../rpc/service-descriptor.ts'
import { windowHosted } from '../rpc/window-hosted.ts'
import type { LoginMethod, UserManagementRequest, UserProfile } from './types/accounts.ts'

/** Named by the user's id; listening to them starts them. */
type UserEvents = {
  [emailVerified: `email-verified:${string}`]: [uid: string]
  [userManagement: `user-management:${string}`]: [request: UserManagementRequest]
}

/** Signs the user in and out. Whatever yields a profile also tells the profile's subscribers. */
export interface FirebaseAuth extends Emits<UserEvents> {
  /** Subscribers name a plain channel and their contents id, or null in the main process. */
  subscribeToUserProfile(channel: string, webContentsId: number | null): Promise<void>
  unsubscribeFromUserProfile(channel: string, webContentsId: number | null): Promise<void>
  detectLoggedInUser(): Promise<UserProfile | null>
  signInWithExternalAuthProvider(providerId: string, loginPage: string, userName?: string): Promise<UserProfile>
  /** Hands over the token that an external login page has left in the cloud. */
  authCredentialsReceived(loginTokenId: string): Promise<void>
  cancelWaitingForLoginToken(): Promise<void>
  /** Nothing when the address has no account. */
  fetchSignInMethodsForEmail(email: string): Promise<LoginMethod | undefined>
  signInWithEmail(email: string, password: string): Promise<UserProfile>
  signUpWithEmail(email: string, password: string, name: string): Promise<UserProfile>
  passwordReset(email: string): Promise<void>
  signOut(): Promise<void>
  /** Whether the mail was sent. */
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
