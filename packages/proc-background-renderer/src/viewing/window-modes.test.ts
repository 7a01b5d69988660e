import { expect, test } from 'vitest'
import { WindowModes } from './window-modes.ts'

function setUp() {
  const modes = new WindowModes()
  const events: unknown[][] = []
  modes.on('mode-change', (...args) => events.push(args))
  modes.on('supported-modes-change', (...args) => events.push(args))
  return { modes, events }
}

test('a mode is fixed at its first reading, for each sharer, until the reset', () => {
  const { modes } = setUp()
  expect(modes.getMode('ann', 'one')).toBe('view')
  modes.setDefaultMode('control')
  expect(modes.getMode('ann', 'one')).toBe('view')
  expect(modes.getMode('bob', 'one')).toBe('control')
  modes.reset()
  expect(modes.getMode('ann', 'one')).toBe('control')
})

test('a sharer who withdraws control moves its surfaces to an allowed mode, where they stay', () => {
  const { modes, events } = setUp()
  modes.setDefaultMode('control')
  modes.getMode('ann', 'one')
  modes.setSupportedModes('ann', ['view', 'draw'])
  expect(events).toEqual([
    ['one', 'view'],
    ['ann', ['view', 'draw']],
  ])
  expect(modes.getMode('ann', 'two')).toBe('view')
  expect(() => modes.setMode('ann', 'one', 'control')).toThrow('Remote does not allow it.')

  modes.setSupportedModes('ann', ['view', 'control', 'draw'])
  expect(modes.getMode('ann', 'one')).toBe('view')
})

test('choosing the present mode emits nothing', () => {
  const { modes, events } = setUp()
  modes.setMode('ann', 'one', 'draw')
  modes.setMode('ann', 'one', 'draw')
  expect(events).toEqual([['one', 'draw']])
})
