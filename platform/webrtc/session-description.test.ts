import { expect, test } from 'vitest'
import { withVideoBitrate } from './session-description.ts'

const lines = (...texts: string[]) => texts.map((text) => `${text}\r\n`).join('')

test('only video without a limit gets one, below the connection line', () => {
  const connection = 'c=IN IP4 0.0.0.0'
  const audio = ['m=audio 9 x 1', connection, 'a=rtpmap:1 opus/48000/2']
  const [start, codecs] = [
    ['m=video 9 x 96 97', connection],
    ['a=rtpmap:96 VP9/90000', 'a=rtpmap:97 rtx/90000'],
  ]
  const limited = ['m=video 9 x 96', 'b=AS:90', 'a=rtpmap:96 VP9/90000']
  expect(withVideoBitrate(lines('v=0', ...audio, ...start, ...codecs, ...limited), 900_000)).toBe(
    lines(
      ...['v=0', ...audio, ...start, 'b=AS:900', codecs[0]!],
      ...['a=fmtp:96 x-google-start-bitrate=900', codecs[1]!, ...limited],
    ),
  )
})
