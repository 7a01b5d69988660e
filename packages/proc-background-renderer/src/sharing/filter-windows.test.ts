import type { WindowData } from '@orvelle/lib-ipc/contracts/types/surfaces.ts'
import { makeWindow } from '@orvelle/lib-surfaces/testing/make-window.ts'
import { expect, test } from 'vitest'
import { filterWindows } from './filter-windows.ts'
import { isKeptWindow, isPublishedWindow } from './window-exclusion.ts'

const shared = makeWindow(1, { pid: 7 })
const menu = { level: 101, mainWindow: false }
const idsOf = (windows: readonly WindowData[]) => windows.map(({ id }) => id)

test.for<[string, Partial<WindowData>[], { along: number[]; shareable: number[] }]>([
  ['a menu of its program', [{ ...menu, pid: 7 }], { along: [2], shareable: [1] }],
  ['a menu of another program', [menu], { along: [], shareable: [1] }],
  ['another main window of its program', [{ pid: 7 }], { along: [], shareable: [2, 1] }],
  ['a tool window of its program', [{ pid: 7, mainWindow: false }], { along: [2], shareable: [2, 1] }],
  ["a dialog's dialog, of other programs", [{ parent: 1 }, { parent: 2 }], { along: [2, 3], shareable: [1] }],
  ['dialogs that name each other as parents', [{ parent: 3 }, { parent: 2 }], { along: [], shareable: [1] }],
])('a shared window and %s', ([, others, expected]) => {
  const windows = [shared, ...others.map((fields, index) => makeWindow(index + 2, fields))]
  const { implicitlyCapturedWindows, shareableWindows } = filterWindows(windows, new Set([1]))
  expect({ along: idsOf(implicitlyCapturedWindows), shareable: idsOf(shareableWindows) }).toEqual(expected)
  expect(filterWindows(windows, new Set()).implicitlyCapturedWindows).toEqual([])
})

test('windows whose processes are unknown are not taken for one program', () => {
  const windows = [makeWindow(1, { pid: 0 }), makeWindow(2, { ...menu, pid: 0 })]
  expect(filterWindows(windows, new Set([1])).implicitlyCapturedWindows).toEqual([])
})

test.for<[string, Partial<WindowData>, [isKept: boolean, isPublished: boolean]]>([
  ['the session window', { orvelle: true, title: 'Orvelle' }, [false, true]],
  ["an overlay, even another instance's", { title: 'orvelle-overlay' }, [false, false]],
  ['a hidden pair window', { orvelle: true, title: 'Orvelle - Remote Window', visible: false }, [true, false]],
  ['the share box', { orvelle: true, mainShareBox: true }, [true, true]],
  ['a web page with the name of a part of some shell', { title: 'Start' }, [true, true]],
])('%s', ([, fields, expected]) => {
  const window = makeWindow(1, fields)
  expect([isKeptWindow(window), isPublishedWindow(window)]).toEqual(expected)
})
