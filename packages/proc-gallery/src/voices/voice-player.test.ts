// @vitest-environment jsdom
import { Scope } from '@orvelle/lib-base/scope.ts'
import { setPreferredSpeakers } from '@orvelle/lib-ipc/preferences/preferred-devices.ts'
import { expect, test, vi } from 'vitest'
import { VoicePlayer } from './voice-player.ts'

vi.useFakeTimers()

const streamOf = (trackId: string) => ({ id: 'stream', getAudioTracks: () => [{ id: trackId }] }) as MediaStream

function makePlayer() {
  const scope = new Scope()
  const element = {
    srcObject: null,
    sinkId: 'before',
    play: vi.fn(async () => {}),
    pause: () => {},
    async setSinkId(id: string) {
      if (id.startsWith('unplugged')) throw new Error('Not found')
      element.sinkId = id
    },
  }
  return { scope, element, player: new VoicePlayer(element, 'ann', scope) }
}

test('only a stream with another track is played again, or one that has been away', async () => {
  const { player, element } = makePlayer()
  for (const stream of [null, streamOf('a'), streamOf('a'), streamOf('b'), null, streamOf('b')]) {
    player.setStream(stream)
    await vi.advanceTimersByTimeAsync(0)
  }
  expect(element.play).toHaveBeenCalledTimes(3)
})

test('a stream that is still live is heard until its successor has played for a moment', async () => {
  const { player, element } = makePlayer()
  const { element: standIn } = makePlayer()
  vi.stubGlobal(
    'Audio',
    vi.fn(function () {
      return standIn
    }),
  )
  const [bridge, direct] = [{ ...streamOf('bridge'), active: true }, streamOf('direct')]
  const playing = Promise.withResolvers<void>()
  const heardAfter = async (waitMs: number) => {
    await vi.advanceTimersByTimeAsync(waitMs)
    return [element.srcObject, standIn.srcObject]
  }
  element.sinkId = 'headset'
  player.setStream(bridge)
  expect(await heardAfter(0)).toEqual([bridge, null])
  element.play.mockReturnValue(playing.promise)
  player.setStream(direct)
  expect(await heardAfter(1000)).toEqual([direct, bridge])
  expect(standIn.sinkId).toBe('headset')
  playing.resolve()
  expect([await heardAfter(299), await heardAfter(1)]).toEqual([
    [direct, bridge],
    [direct, null],
  ])
})

test('each stream that does not start gets one retry, and none after the end', async () => {
  const { player, element, scope } = makePlayer()
  element.play.mockReturnValue(new Promise(() => {}))
  const playsAfter = async (waitMs: number) => {
    await vi.advanceTimersByTimeAsync(waitMs)
    return element.play.mock.calls.length
  }
  player.setStream(streamOf('a'))
  expect([await playsAfter(5499), await playsAfter(1), await playsAfter(60_000)]).toEqual([1, 2, 2])
  player.setStream(streamOf('b'))
  expect(await playsAfter(60_000)).toBe(4)
  player.setStream(streamOf('c'))
  await playsAfter(5100)
  scope.end()
  expect(await playsAfter(60_000)).toBe(5)
  expect(element.srcObject).toBeNull()
})

test.each([
  [null, 'active', 'before'],
  ['preferred before', 'active', 'active'],
  ['preferred', 'unplugged', 'preferred'],
  ['unplugged', null, ''],
  ['unplugged', 'unplugged too', ''],
])('with the preferred speaker %s and the active one %s, the output is "%s"', async (preferred, active, output) => {
  const { player, element } = makePlayer()
  setPreferredSpeakers(preferred)
  await player.setAudioOutput(active)
  expect(element.sinkId).toBe(output)
})
