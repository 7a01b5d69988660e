import { makeWindow } from '@orvelle/lib-surfaces/testing/make-window.ts'
import { expect, test, vi } from 'vitest'
import { analyticsEvent, nothingChosen, submitLabel, toggleWindow, withoutClosedWindows } from './choice.ts'
import { inFormerOrder, windowTiles } from './tiles.ts'

vi.mock('@orvelle/lib-ipc/settings/installation.ts', () => ({ installation: () => ({ mainProcessId: 7 }) }))

test('the choice is one display or windows in the order of choice', () => {
  const display = { shareDisplay: true, displayId: '1' } as const
  const two = [3, 1, 2, 1].reduce(toggleWindow, display)
  const one = withoutClosedWindows(two, [{ id: 2 }])
  expect([two, one]).toEqual([{ sharedWindows: [3, 2] }, { sharedWindows: [2] }])
  expect([nothingChosen, one, two, withoutClosedWindows(display, [])].map(submitLabel)).toEqual([
    'Continue without sharing any windows',
    'Share 1 window',
    'Share 2 windows',
    'Share the entire display',
  ])
  expect(analyticsEvent(two)).toEqual({ type: 'sharing-shared-selected-via-dialog', n: 2 })
})

test('only offered windows get a tile, no pair window does, and a new one comes last', () => {
  const sources = [1, 2, 3, 4].map((id) => ({
    id: `window:${id}:0`,
    name: 'Source',
    thumbnailDataURL: '',
    display_id: '',
  }))
  const offered = [
    makeWindow(2, { title: '' }),
    makeWindow(1),
    makeWindow(3, { pid: 7, title: 'Orvelle - Remote Window' }),
  ]
  const tiles = windowTiles(sources, offered)
  expect(tiles.map(({ name }) => name)).toEqual(['editor - Window 1', 'editor - Source'])
  expect(inFormerOrder(tiles, [tiles[1]!])).toEqual(tiles.toReversed())
})
