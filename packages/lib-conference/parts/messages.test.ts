import { beforeEach, expect, test, vi } from 'vitest'
import type { Participant } from '../library/conference-library.ts'
import { joinedRoom } from '../testing/joined-room.ts'
import { Messages } from './messages.ts'
import { Transcription } from './transcription.ts'

const receiveFromDataChannel = vi.fn(async () => {})
let joined: ReturnType<typeof joinedRoom>
let messages: Messages

beforeEach(() => {
  joined = joinedRoom()
  messages = new Messages(joined.room, { address: 'avJid', main: () => ({ receiveFromDataChannel }) })
})

const ping = { event: 'PING', id: 1, date1: 5 } as const

test('messages carry the endpoint that sent them, and invalid ones are dropped', () => {
  const sender = { getId: () => 'her' } as Participant
  for (const message of [
    { from: 'him', msgPayload: ping },
    { msgPayload: { event: 'PING' } },
    { msgPayload: null },
    null,
    'text',
    5,
  ]) {
    joined.conference.fire('conference.endpoint_message_received', sender, message)
  }
  expect(receiveFromDataChannel.mock.calls).toEqual([[{ from: 'her', msgPayload: ping }]])
})

test('messages wait for the bridge channel to open', () => {
  messages.sendTo('her', ping)
  expect(joined.conference.sent).toEqual([])
  joined.conference.fire('conference.dataChannelOpened')
  messages.sendTo('him', ping)
  expect(joined.conference.sent).toMatchObject([{ to: 'her' }, { to: 'him' }])
})

test('a message that the server would close the channel on is not sent', () => {
  vi.spyOn(console, 'error').mockReturnValue()
  joined.conference.fire('conference.dataChannelOpened')
  for (const data of ['x'.repeat(1_000_000), 'ä'.repeat(2_500_000)]) messages.sendTo('', { ...ping, data })
  expect(joined.conference.sent).toHaveLength(1)
})

test('transcribed speech is not logged', () => {
  const log = vi.spyOn(console, 'info').mockReturnValue()
  new Transcription(joined.room)
  const speech = { event: 'SPEECH', is_interim: false, transcript: ['secret'], participant: { name: 'Ann', id: 'her' } }
  joined.conference.fire('conference.endpoint_message_received', { getId: () => 'bot' } as Participant, speech)
  expect(JSON.stringify(log.mock.calls)).toMatch(/"endpointId":"her"/)
  expect(JSON.stringify(log.mock.calls)).not.toMatch(/secret|Ann/)
})
