import { expect, test } from 'vitest'
import { startOptions } from './start-options.ts'

test.each([
  [[], { displayIndex: NaN, isVerbose: false }],
  [['--display=1', '--left', '--right', '--verbose'], { displayIndex: 1, half: 'right', isVerbose: true }],
  [['--display=main', '--leftmost'], { displayIndex: NaN, isVerbose: false }],
  [
    ['--orvelle-server-url=', '--orvelle-data-protocol=a=b'],
    { displayIndex: NaN, dataChannelProtocol: 'a', isVerbose: false },
  ],
])('reads %j', (argv, options) => {
  expect(startOptions(argv)).toEqual(options)
})
