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
  ownProfile,
  placesCall,
  opensCallRoom,
  signedIn,
  verified,
  type Condition,
} from './conditions.ts'

/**
 * Who may do what, for each kind of document. What has no entry is refused. `list` opens the collection; its documents
 * must then pass `get` one by one, so that a query gives each caller only his own.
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
  'login-tokens/{token}': { get: anyone, delete: anyone }, // whoever has the token's id has just signed in with it
  'user-management/{uid}': { get: own, update: answersManagement },
  'session-resources/{room}': { update: keepsOwnEndpoints },
  'config/data-channel-protocol': { get: signedIn },
  'video-servers/{server}': { get: signedIn, list: signedIn },
}

/** The realtime records; whatever lies inside one follows it. */
export const recordAccess: Record<string, { read: Condition; write: Condition }> = {
  'users-online/{uid}': { read: own, write: own },
  'orvelle-sessions/{room}': { read: isMember, write: keepsOwnEntries },
}

/** Pictures are read by their addresses, which nobody can guess. */
export const pictureAccess: Record<string, { write: Condition }> = {
  'img/{uid}/{time}': { write: own },
}
