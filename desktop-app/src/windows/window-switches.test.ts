import { expect, test } from 'vitest'
import { windowSwitches } from './window-switches.ts'

test.each([
  [['--orvelle-debug=gallery,settings', '--orvelle-debug=inspector'], ['gallery', 'settings', 'inspector'], false],
  [['--orvelle-debug=', '--orvelle-direct-ipc'], [], true],
  [['--orvelle-debug=gallery=settings', '--orvelle-direct-ipc=no'], ['gallery'], false],
])('%j', (commandLine, debugWindows, isDirectIpc) => {
  expect(windowSwitches(commandLine)).toEqual({ debugWindows: new Set(debugWindows), isDirectIpc })
})
