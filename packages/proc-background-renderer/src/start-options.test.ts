import { expect, test } from 'vitest'
import { startOptions } from './start-options.ts'

test.each([
  [[], { displayIndex: NaN }],
  [['--display=1', '--left', '--right'], { displayIndex: 1, half: 'right' }],
  [['--display=main', '--leftmost'], { displayIndex: NaN }],
  [['--orvelle-server-url=', '--orvelle-data-protocol=a=b'], { displayIndex: NaN, dataChannelProtocol: 'a' }],
])('reads %j', (argv, options) => {
  expect(startOptions(argv)).toEqual(options)
})
