import { expect, test } from 'vitest'
import { isOtherRoom } from './is-other-room.ts'

test.each([
  ['the same room', { room: 'tips', orvelleId: 'a' }, { room: 'tips', orvelleId: 'a' }, false],
  ['another name', { room: 'tips' }, { room: 'tricks' }, true],
  ['another name under the older key', { room: 'tips' }, { roomName: 'tricks' }, true],
  ['the same name for another room', { room: 'tips', orvelleId: 'a' }, { room: 'tips', orvelleId: 'b' }, true],
  ['no room', { room: 'tips', orvelleId: 'a' }, {}, false],
])('a request that names %s', (_, shown, requested, expected) => {
  expect(isOtherRoom(shown, requested)).toBe(expected)
})
