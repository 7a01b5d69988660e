import type { SessionUser } from '@orvelle/lib-ipc/contracts/types/session.ts'
import { randomInt } from 'es-toolkit'
import { placeholderUser } from './session-users.ts'

/** A few are long, to show how the layout copes with them. */
export const fakeNames = [
  'Amara',
  'Benedikt Rosenqvist',
  'Carmen de Luca',
  'Dmitri',
  'Esi',
  'Farid',
  'Greta Van Houten',
  'Hana',
  'Ivo',
  'Jun',
  'Kofi',
  'Leila',
  'Mateo',
  'Noor',
  'Oskar',
  'Priya',
  'Quentin',
  'Rosa',
  'Sun-hee Marie Park',
]

const randomId = () => String(randomInt(100_000))

export const makeFakeUser = (name: string, colorId: number): SessionUser => ({
  ...placeholderUser(),
  isLocal: false,
  uid: randomId(),
  jid: randomId(),
  avJid: randomId(),
  deviceId: crypto.randomUUID(),
  name,
  colorId,
  micEnabled: true,
  volumeLevel: 0,
})
