import { expect, test, vi } from 'vitest'
import { NoiseSuppressionModule } from './noise-suppression-module.ts'

vi.mock('@orvelle/lib-ipc/contracts/tolvane.ts', () => ({ tolvaneClient: () => ({}) }))

function streamOf(enabled: boolean) {
  const track = { enabled }
  return { getAudioTracks: () => [track] } as MediaStream
}
class Node {
  stream = streamOf(true)
  connect = (next: Node) => next
  disconnect() {}
}
vi.stubGlobal('MediaStreamAudioDestinationNode', Node)
vi.stubGlobal(
  'AudioContext',
  class {
    resume = async () => {}
    createMediaStreamSource = () => new Node()
  },
)
vi.stubGlobal('fetch', () => new Promise(() => {}))

test.each([true, false])('a microphone keeps enabled = %s when the effect starts and stops', (isOn) => {
  const effect = new NoiseSuppressionModule()
  const input = streamOf(isOn)
  expect(effect.startEffect(input).getAudioTracks()).toEqual([{ enabled: isOn }])
  effect.stopEffect()
  expect(input.getAudioTracks()).toEqual([{ enabled: isOn }])
})
