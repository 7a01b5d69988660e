import { type Api, call, service } from '../rpc/service-descriptor.ts'
import { windowHosted } from '../rpc/window-hosted.ts'
import type { UserProfile } from './types/accounts.ts'
import type { OrvelleRecord, RoomPlaceholder } from './types/rooms.ts'

/** The user's rooms, most recently used first. */
export const orvelleCollection = service('orvelle-collection', {
  orvelles: call<() => Promise<(OrvelleRecord | RoomPlaceholder)[]>>(),
  realOrvelles: call<() => Promise<OrvelleRecord[]>>(),
  clear: call<() => Promise<void>>(),
  updateOrvelles: call<(orvelles: (OrvelleRecord | RoomPlaceholder)[]) => Promise<void>>(),
  /** Room ids with the time of their last use. */
  setMostRecentlyUsedOrvelles: call<(times: Record<string, string>) => Promise<void>>(),
  /** Returns all room ids with the time of their last use. */
  getMostRecentlyUsedOrvelle: call<() => Promise<Record<string, string>>>(),
  setMostRecentlyUsedOrvelle: call<(id: string, time?: Date) => Promise<void>>(),
  forgetMostRecentlyUsedOrvelle: call<(id: string) => Promise<void>>(),
  addPlaceholder:
    call<(id: string, name: string, state: RoomPlaceholder['state'], createdAt?: string) => Promise<RoomPlaceholder>>(),
  removePlaceholders: call<() => Promise<void>>(),
  subscribeToFirebase: call<(user: UserProfile) => Promise<void>>(),
  unsubscribeFromFirebase: call<() => Promise<void>>(),
  /** Sends the list on the given IPC channel after every change. The main process passes null. */
  registerIpcListener: call<(channel: string, webContentsId: number | null) => Promise<void>>(),
  unregisterIpcListener: call<(channel: string, webContentsId: number | null) => Promise<void>>(),
})
export type OrvelleCollection = Api<typeof orvelleCollection>

export const orvelleCollectionClient = windowHosted(orvelleCollection, 'db')
