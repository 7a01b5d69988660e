import { makeWindow } from '@orvelle/lib-surfaces/testing/make-window.ts'
import { expect, test } from 'vitest'
import { appNameOf, hasUsableSize, remoteRecords } from './remote-records.ts'

test.each([
  ['ann', 'ann:window:7', 'ann:window:7'],
  ['ann', 'bob:window:7', 'ann:window:7'],
  ['ann', '', 'ann:window:7'],
  ['unknown', 'bob:window:7', 'bob:window:7'],
  ['unknown', 'me:window:7', 'unknown:window:7'],
  ['unknown', '', 'unknown:window:7'],
])('from the device %s the id %j becomes %s', (sharer, canonicalId, expected) => {
  const [record] = remoteRecords(
    { positions: [makeWindow(7, { canonicalId })], locked: false },
    { sharer, local: 'me' },
  )
  expect(record?.canonicalId).toBe(expected)
})

test('a display takes the place of the windows, at its logical size', () => {
  const shared = { positions: [makeWindow(7)], sharedDisplay: makeWindow(1, { w: 3000, h: 1500, scaleFactor: 1.5 }) }
  expect(remoteRecords({ ...shared, locked: false }, { sharer: 'ann', local: 'me' })).toMatchObject([
    { w: 2000, h: 1000, surfaceType: 'display', canonicalId: 'ann:display:1' },
  ])
})

test('a user can open only so many windows from all devices, those in front, and none of an absurd shape', () => {
  const positions = Array.from({ length: 100 }, (_, id) => makeWindow(id))
  const idsBeside = (fromOtherDevices: number) =>
    remoteRecords({ positions, locked: false }, { sharer: 'ann', local: 'me' }, fromOtherDevices).map(({ id }) => id)
  expect(idsBeside(0)).toEqual(positions.slice(76).map(({ id }) => id))
  expect([idsBeside(23), idsBeside(24)]).toEqual([[99], []])
  const sizes = [
    { w: 60, h: 900 },
    { w: 1, h: 900 },
    { w: 1e9, h: 1 },
    { w: 0, h: 0 },
    { w: -5, h: -5 },
  ]
  expect(sizes.map((size) => hasUsableSize(makeWindow(1, size)))).toEqual([true, false, false, false, false])
})

test.each([
  ['C:\\Programs\\myEditor.x64.exe', 'MyEditor'],
  ['/usr/bin/xterm', 'Xterm'],
  ['/opt/.hidden', '/opt/.hidden'],
])('the program %s is called %s', (owner, expected) => {
  expect(appNameOf(makeWindow(1, { owner }))).toBe(expected)
  expect(appNameOf(makeWindow(1, { owner, mainShareBox: true }))).toBe('Screen region')
})
