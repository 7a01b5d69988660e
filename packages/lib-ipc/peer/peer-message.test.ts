import { expect, test } from 'vitest'
import { parsePeerEnvelope } from './peer-message.ts'

const parse = (msgPayload: unknown) => parsePeerEnvelope({ msgPayload }, 'her')?.msgPayload

const press = { event: 'MOUSE_DOWN_EVENT', wid: 7, clicks: 1, button: 1, targetCoords: { x: 0.5, y: 0.5 } }
const update = { drawingId: 1, pointId: 2, authorId: 'a', receiverId: 'r', point: { x: 0, y: 0 } }
const size = { width: 800, height: 600, cols: 87, rows: 31 }
const frame = { event: 'PAIRSHELL_PTY_EVENT', uid: 't', data: 'ls', iframe: false, generation: 0, sequenceNumber: 1 }
const names = { fileId: 'f', fileName: 'a', fileType: 'b', senderId: 'c', senderName: 'd', messageId: 'e' }
const file = { event: 'FILE_TRANSFER_METADATA', ...names, fileSize: 5_242_880, totalChunks: 640, chunkSize: 8192 }
const window = {
  id: 7,
  x: 0,
  y: 0,
  w: 800,
  h: 600,
  spaceId: 1,
  order: 0,
  pid: 1,
  menuBars: 0,
  subrole: 2,
  owner: '',
  title: '',
  nativeSubrole: '',
  fullscreen: false,
  missionControl: false,
  orvelle: false,
  mainWindow: true,
}
const boundsOf = (...positions: object[]) => ({
  event: 'WINDOW_BOUNDS_EVENT',
  remoteControlEnabled: true,
  locked: false,
  bounds: { x: 0, y: 0, width: 1600, height: 900 },
  positions,
})

test.each([
  ['a press', press],
  ['a point of a stroke', { event: 'EXTEND_DRAWING', update }],
  ['a terminal frame', { ...frame, size }],
  ['the largest file', file],
  ['a snapshot request by its wire value', { event: 'PAIRSHELL_IFRAME_EVENT', uid: 't' }],
  ['a paste with its number', { event: 'PASTE_TEXT_EVENT', text: 'a', wid: 7, id: 3, last: true }],
])('takes %s, without unknown fields', (_name, message) => {
  expect(parse({ ...message, extra: 1 })).toEqual(message)
})

test.each([
  ['a kind by its member name', { event: 'PAIRSHELL_IFRAME_REQUEST_EVENT', uid: 't' }],
  ['fields of the wrong type', { event: 'KEY_PRESS_EVENT', wid: 'x', key: { a: 1 } }],
  ['a position that is no number', { ...press, targetCoords: { x: null, y: 0 } }],
  ['a wheel button', { ...press, button: 4 }],
  ['a stroke number that is too large', { event: 'EXTEND_DRAWING', update: { ...update, drawingId: 2 ** 31 + 1 } }],
  ['a file that is too large', { ...file, fileSize: 5_242_881 }],
  ['too many chunks', { ...file, totalChunks: 641 }],
  ['too many windows', boundsOf(...Array.from({ length: 101 }, () => window))],
])('refuses %s', (_name, message) => {
  expect(parse(message)).toBeUndefined()
})

test('mends what leaves the rest of a message usable', () => {
  const stroke = { event: 'EXTEND_DRAWING', update }
  expect(parse({ ...stroke, update: { ...update, point: { x: -3, y: 0 } } })).toEqual(stroke)
  expect(parse({ ...frame, size: { ...size, cols: 6000 } })).toEqual(frame)
  const browsers = ['https://example.com/', 'file:///etc/passwd'].map((browserUrl) => ({ ...window, browserUrl }))
  expect(parse(boundsOf(...browsers))).toMatchObject({
    positions: [{ browserUrl: 'https://example.com/', surfaceType: 'window' }, { browserUrl: undefined }],
    sourceMetaData: { platform: 'unknown' },
  })
})
