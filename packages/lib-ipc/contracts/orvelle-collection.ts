import { defineService } from '../rpc/service-descriptor.ts'
import { windowHosted } from '../rpc/window-hosted.ts'
import type { OrvelleRecord, RoomPlaceholder } from './types/rooms.ts'
import type { UserProfile } from './types/accounts.ts'

/** The user's rooms, most recently used first. */
export interface OrvelleCollection {
  orvelles(): Promise<(OrvelleRecord | RoomPlaceholder)[]>
  realOrvelles(): Promise<OrvelleRecord[]>
  clear(): Promise<void>
  updateOrvelles(orvelles: (OrvelleRecord | RoomPlaceholder)[]): Promise<void>
  /** Room ids with the time of their last use. */
  setMostRecentlyUsedOrvelles(times: Record<string, string>): Promise<void>
  /** Returns all room ids with the time of their last use. */
  getMostRecentlyUsedOrvelle(): Promise<Record<string, string>>
  setMostRecentlyUsedOrvelle(id: string, time?: Date): Promise<void>
  forgetMostRecentlyUsedOrvelle(id: string): Promise<void>
  addPlaceholder(
    id: string,
    name: string,
    state: RoomPlaceholder['state'],
    createdAt?: string,
  ): Promise<RoomPlaceholder>
  removePlaceholders(): Promise<void>
  subscribeToFirebase(user: UserProfile): Promise<void>
  unsubscribeFromFirebase(): Promise<void>
  /** Sends the list on the given IPC channel after every change. The main process passes null. */
  registerIpcListener(channel: string, webContentsId: number | null): Promise<void>
  unregisterIpcListener(channel: string, webContentsId: number | null): Promise<void>
}

export const orvelleCollection = defineService<OrvelleCollection>('orvelle-collection', {
  orvelles: 'function',
  realOrvelles: 'function',
  clear: 'function',
  updateOrvelles: 'function',
  setMostRecentlyUsedOrvelles: 'function',
  getMostRecentlyUsedOrvelle: 'function',
  setMostRecentlyUsedOrvelle: 'function',
  forgetMostRecentlyUsedOrvelle: 'function',
  addPlaceholder: 'function',
  removePlaceholders: 'function',
  subscribeToFirebase: 'function',
  unsubscribeFromFirebase: 'function',
  registerIpcListener: 'function',
  unregisterIpcListener: 'function',
})

export const orvelleCollectionClient = windowHosted(orvelleCollection, 'db')
