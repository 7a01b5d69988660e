import { nothingShared } from '@orvelle/lib-surfaces/filtered-windows.ts'
import { makeWindow } from '@orvelle/lib-surfaces/testing/make-window.ts'
import { expect, test, vi } from 'vitest'
import { InspectorInfosService } from './inspector-infos-service.ts'

const editor = makeWindow(1, { x: 10, y: 20, title: 'List<String> & "more"' })
const hostile = makeWindow(7, { title: '</td><td><a href="x">' })
const display = {
  displayId: 3,
  bounds: { x: -1920, y: 0, width: 1920, height: 1080 },
  workArea: { x: -1920, y: 0, width: 1920, height: 1040 },
  scaleFactor: 1.25,
  spaceId: 1,
}
const createWindow = vi.fn()
const service = new InspectorInfosService({
  shares: {
    allLocalWindows: [editor, makeWindow(2)],
    read: async () => ({ ...nothingShared, sharedWindows: [editor] }),
  },
  peers: {
    all: [
      {
        user: { jid: 'bob' },
        parts: { surfaces: { remoteWindows: [{ record: hostile, isHidden: true, remoteOrder: 4 }] } },
      },
      { user: { jid: 'cyd' }, parts: { surfaces: { remoteWindows: [] } } },
    ],
  },
  screens: { getAllDisplays: async () => [display], getPrimaryDisplay: async () => display },
  windows: { createWindow },
})
const cellsOf = (row = '') => [...row.matchAll(/^<td>(.*)<\/td>$/gm)].map(([, cell]) => cell)

test('lists every local window with escaped values, and marks the shared ones', async () => {
  const rows = await service.localWindowTitles()
  expect(rows.map(({ sharing }) => sharing)).toEqual([true, false])
  expect(cellsOf(rows[0]?.title)).toEqual([
    ...['1', 'List&#60;String&#62; &#38; &#34;more&#34;', '/usr/bin/editor', '10x20@400x300', 'false', 'undefined'],
    ...['1', String(editor.subrole), '', 'true', 'false', '0', 'false', 'undefined'],
  ])
})

test("lists the remote windows by member; a title can't add cells or links", async () => {
  const { bob, cyd } = await service.remoteWindowData()
  expect(cyd).toEqual({ windows: [] })
  expect(cellsOf(bob?.windows[0])).toEqual([
    ...['bob', '7', '&#60;/td&#62;&#60;td&#62;&#60;a href=&#34;x&#34;&#62;', '/usr/bin/editor', '0x0@400x300'],
    ...['false', 'false', 'undefined', '7', '4', String(hostile.subrole), '', 'true', 'false', '0'],
  ])
})

test('describes the displays', async () => {
  expect(await service.localDesktopData()).toEqual([
    { id: '3', bounds: '(-1920,0) 1920x1080', workBounds: '(-1920,0) 1920x1040', sharing: 'true' },
  ])
})

test("opens the window in the primary display's corner, at its scale", async () => {
  await service.openInspector()
  const bounds = { x: -1920, y: 0, width: 1000, height: 750 }
  expect(createWindow).toHaveBeenCalledWith('inspector', { bounds, zoom: 1.25 })
})
