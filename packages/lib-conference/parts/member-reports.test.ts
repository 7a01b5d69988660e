import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Participant } from '../library/conference-library.ts'
import { presenceProperty } from '../presence.ts'
import { FakeConference } from '../testing/fake-library.ts'
import { joinedRoom } from '../testing/joined-room.ts'
import { reportMembers } from './member-reports.ts'

const session = {
  addParticipantToCall: vi.fn(async () => {}),
  removeParticipantFromCall: vi.fn(async () => {}),
  hasParticipant: vi.fn(async () => false),
}
let room: FakeConference

/** Adds a member whose presence the test sends later. */
function join(isHidden = false) {
  const member = {
    presence: undefined as unknown,
    getId: () => 'her',
    getDisplayName: () => 'Ann',
    getIdentity: () => ({ user: { id: 'ann', name: 'Ann A.', avatar: 'https://a.example' } }),
    getProperty: () => member.presence,
    isHidden: () => isHidden,
  }
  const participant = member as unknown as Participant
  room.participants.set('her', participant)
  room.fire('conference.userJoined', 'her', participant)
  return {
    async say(presence: unknown) {
      member.presence = JSON.stringify(presence)
      room.fire('conference.participant_property_changed', participant, presenceProperty, undefined, member.presence)
      await vi.advanceTimersByTimeAsync(0)
    },
    leave() {
      room.participants.delete('her')
      room.fire('conference.userLeft', 'her', participant)
    },
  }
}

beforeEach(() => {
  vi.useFakeTimers()
  vi.clearAllMocks()
  room = new FakeConference()
  room.properties.set(presenceProperty, JSON.stringify({ deviceId: 'ours' }))
  reportMembers(joinedRoom({}, room).room, 'av-backend', () => session)
})
afterEach(() => vi.useRealTimers())

const common = { source: 'av-backend', id: 'ann', jid: 'her' }

test.each([
  [
    { photo: '', deviceId: 'd', version: '8', colorId: 3 },
    { colorId: 3, version: '8', deviceId: 'd' },
  ],
  [
    { photo: 5, deviceId: 'ours', version: {}, colorId: 2.5 },
    { colorId: 8, version: 'legacy' },
  ],
])('the presence %j is reported once', async (presence, told) => {
  await join().say(presence)
  await vi.advanceTimersByTimeAsync(5000)
  expect(session.addParticipantToCall.mock.calls).toEqual([[{ ...common, name: 'Ann', ...told }]])
})

test('a member without a presence is reported after five seconds, and again when it comes', async () => {
  const member = join()
  await vi.advanceTimersByTimeAsync(5000)
  const legacy = { ...common, name: 'Ann A.', photo: 'https://a.example', colorId: 8, version: 'legacy' }
  expect(session.addParticipantToCall).toHaveBeenLastCalledWith(legacy)
  session.hasParticipant.mockResolvedValueOnce(true)
  await member.say({ deviceId: 'd', version: '8', colorId: 3 })
  expect(session.addParticipantToCall).toHaveBeenLastCalledWith(expect.objectContaining({ version: '8' }))
})

test('a member who leaves before its presence arrives is never reported', async () => {
  join().leave()
  await vi.advanceTimersByTimeAsync(0)
  expect(vi.getTimerCount()).toBe(0)
  expect(session.addParticipantToCall).not.toHaveBeenCalled()
})

test('recorders are not reported as members', async () => {
  const recorder = join(true)
  await recorder.say({ deviceId: 'd', version: '8', colorId: 3 })
  recorder.leave()
  expect(session.addParticipantToCall).not.toHaveBeenCalled()
  expect(session.removeParticipantFromCall).not.toHaveBeenCalled()
})
