import {
  anyone,
  answersManagement,
  changesCall,
  editsRoom,
  inCall,
  invitesToOwnRoom,
  isMember,
  keepsOwnEndpoints,
  keepsOwnEntries,
  own,
  ownDevice,
  ownFeedback,
  ownOnceVerified,
  ownProfile,
  placesCall,
  opensCallRoom,
  signedIn,
  verified,
  type Condition,
} from './conditions.ts'

/**
 * The access rules for each kind of document. Anything without an entry is refused. `list` allows a query, whose
 * documents must then each pass `get`, so that callers see only their own.
 */
interface DocumentAccess {
  get?: Condition
  list?: Condition
  create?: Condition
  update?: Condition
  delete?: Condition
}

export const documentAccess: Record<string, DocumentAccess> = {
  'users/{uid}': { get: own, create: ownProfile, update: ownProfile },
  'users/{uid}/invites/{invite}': { get: own, list: own },
  'invites/{invite}': { get: verified },
  'orvelles/{room}': { get: isMember, list: signedIn, create: opensCallRoom, update: editsRoom },
  'calls2/{call}': { get: inCall, create: placesCall, update: changesCall },
  'mail/{mail}': { create: invitesToOwnRoom },
  'session-feedback/{feedback}': { create: ownFeedback },
  'user-presence/{uid}': { get: own },
  'users-online/{device}': { create: ownDevice, update: ownDevice },
  'login-tokens/{token}': { get: anyone, delete: anyone }, // Only the user who just signed in knows the id.
  'user-management/{uid}': { get: own, update: answersManagement },
  'session-resources/{room}': { update: keepsOwnEndpoints },
  'config/data-channel-protocol': { get: signedIn },
  'video-servers/{server}': { get: signedIn, list: signedIn },
}

/** The rules for realtime records. They also apply to everything inside a record. */
export const recordAccess: Record<string, { read: Condition; write: Condition }> = {
  'users-online/{uid}': { read: own, write: own },
  'orvelle-sessions/{room}': { read: isMember, write: keepsOwnEntries },
}

/** Reading a picture needs only its address, which can't be guessed. */
export const pictureAccess: Record<string, { write: Condition }> = {
  'img/{uid}/{time}': { write: ownOnceVerified },
}
