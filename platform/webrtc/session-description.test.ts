import { expect, test } from 'vitest'
import { withoutAbandonedSources, withVideoBitrate } from './session-description.ts'

const lines = (...texts: string[]) => texts.map((text) => `${text}\r\n`).join('')

test('a source is named only where it still sends', () => {
  const abandoned = ['m=video 9 UDP/TLS/RTP/SAVPF 96', 'a=inactive']
  const living = ['m=video 9 UDP/TLS/RTP/SAVPF 96', 'a=msid:stream track', 'a=ssrc:1 cname:a']
  const sdp = lines('v=0', ...abandoned, 'a=msid:stream track', ...living, 'a=inactive', ...living)
  expect(withoutAbandonedSources(sdp)).toBe(lines('v=0', ...abandoned, ...living, 'a=inactive', ...living))
})

test('only video without a limit gets one, below the connection line', () => {
  const [audio, video, limited] = [
    ['m=audio 9 x 1', 'c=IN IP4 0.0.0.0'],
    ['m=video 9 x 1', 'c=IN IP4 0.0.0.0'],
    ['m=video 9 x 1', 'b=AS:90'],
  ]
  expect(withVideoBitrate(lines('v=0', ...audio!, ...video!, 'a=mid:1', ...limited!), 2_500_000)).toBe(
    lines('v=0', ...audio!, ...video!, 'b=AS:2500', 'a=mid:1', ...limited!),
  )
})
