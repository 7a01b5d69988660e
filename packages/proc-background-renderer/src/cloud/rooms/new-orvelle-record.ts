import type { OrvelleRecord } from '@orvelle/lib-ipc/contracts/types/rooms.ts'
import { Timestamp } from 'firebase/firestore'

/** A new room, with its creator as the only member. */
export const newOrvelleRecord = (
  name: string,
  creator: string,
  { password, ephemeral = false }: { password?: string; ephemeral?: boolean } = {},
): OrvelleRecord => ({
  version: '2020-06-14',
  createdAt: new Date().toISOString(),
  lastUpdated: Timestamp.now(),
  id: crypto.randomUUID(),
  name,
  creator,
  members: [creator],
  ephemeral,
  ...(password && { password }),
})
