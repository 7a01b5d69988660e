import { expect, test } from 'vitest'
import { withVideoBitrate } from './session-description.ts'

const lines = (...texts: string[]) => texts.map((text) => `${text}\r\n`).join('')

test('video gets a new limit and begins with it or less, and the audio codec names it for the whole connection', () => {
  const audio = ['v=0', 'm=audio 9 x 1', 'c=IN IP4 0.0.0.0', 'b=AS:40', 'a=rtpmap:1 opus/48000/2']
  const video = ['m=video 9 x 96 97', 'c=IN IP4 0.0.0.0']
  const [picture, repair] = ['a=rtpmap:96 VP9/90000', 'a=rtpmap:97 rtx/90000']
  const start = (kilobits: number) => `a=fmtp:96 x-google-start-bitrate=${kilobits}`
  const sdp = lines(...audio, ...video, 'b=AS:800', picture, repair)
  expect(withVideoBitrate(sdp, 900_000)).toBe(
    lines(...audio, 'a=fmtp:1 x-google-max-bitrate=900', ...video, 'b=AS:900', picture, start(900), repair),
  )
  expect(withVideoBitrate(sdp, 100_000_000)).toContain(start(30_000))
  expect(withVideoBitrate(sdp)).toBe(lines(...audio, ...video, picture, start(2500), repair))
})
