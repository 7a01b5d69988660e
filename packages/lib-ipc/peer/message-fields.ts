import { uniqBy } from 'es-toolkit/array/uniqBy'
import { clamp } from 'es-toolkit/math/clamp'
import * as v from 'valibot'
import type { Drawing, DrawingPointUpdate } from '../contracts/types/drawings.ts'
import { SurfaceType, type TerminalSize, type WindowData, WindowSubrole } from '../contracts/types/surfaces.ts'
import { chunksOfLargestFile, FileTransferConstants } from './file-transfer-constants.ts'

export const finite = v.pipe(v.number(), v.finite())
export const integer = v.pipe(v.number(), v.safeInteger())
const between = (min: number, max: number, number: v.GenericSchema<number> = integer) =>
  v.pipe(number, v.minValue(min), v.maxValue(max))

/** An id, a key or a name. */
export const shortText = v.pipe(v.string(), v.maxLength(1000))
/** Characters that reverse the writing would make a program's name look like a document's. */
export const fileName = v.pipe(
  shortText,
  v.transform((name) => name.replace(/[\u202a-\u202e\u2066-\u2069]/g, '')),
)
/** Each entry may open a window or inject an event, so a list must not be endless. */
export const longestList = 100
export const listOf = <Item extends v.GenericSchema>(item: Item) => v.pipe(v.array(item), v.maxLength(longestList))

/** A value outside 0 to 1 is clamped. A stroke could otherwise cover the desktop. */
export const fraction = v.pipe(
  finite,
  v.transform((value) => clamp(value, 0, 1)),
)
export const point = v.object({ x: finite, y: finite })
/** A position in fractions of a surface. */
export const position = v.object({ x: fraction, y: fraction })

const counter = between(0, 2 ** 31)

export const drawing: v.GenericSchema<Drawing> = v.object({
  clock: counter,
  surfaceType: v.enum(SurfaceType),
  authorId: shortText,
  receiverId: shortText,
  colorId: integer,
  path: listOf(position),
})

export const drawingPointUpdate: v.GenericSchema<DrawingPointUpdate> = v.object({
  drawingId: counter,
  authorId: shortText,
  receiverId: shortText,
  pointId: counter,
  point: position,
})

const pixels = between(1, 16_384, finite)
const usableSize: v.GenericSchema<TerminalSize> = v.object({
  width: pixels,
  height: pixels,
  cols: between(2, 1000),
  rows: between(1, 500),
})
/** A size out of range counts as absent; the rest of the message still applies. */
export const terminalSize = v.fallback(v.optional(usableSize), undefined)

/** The address ends at the system's URL handler, so any other scheme counts as no address. */
const webAddress = v.pipe(
  v.string(),
  v.check((address) => ['http:', 'https:'].includes(URL.parse(address)?.protocol ?? '')),
)

const menu = v.object({ id: integer, ...v.entriesFromList(['x', 'y', 'width', 'height'], finite) })
/** Each opens a window over the viewer's other ones. */
const menus = v.pipe(
  v.array(menu),
  v.maxLength(10),
  v.transform((menus) => uniqBy(menus, ({ id }) => id)),
)

export const windowData: v.GenericSchema<unknown, WindowData> = v.object({
  ...v.entriesFromList(['id', 'spaceId', 'pid'], integer),
  ...v.entriesFromList(['x', 'y', 'w', 'h', 'order', 'menuBars'], finite),
  ...v.entriesFromList(['owner', 'title', 'nativeSubrole'], v.string()),
  ...v.entriesFromList(['fullscreen', 'missionControl', 'orvelle', 'mainWindow'], v.boolean()),
  ...v.entriesFromList(['visible', 'paused', 'mainShareBox', 'removed'], v.optional(v.boolean())),
  scaleFactor: v.optional(v.pipe(finite, v.gtValue(0))),
  level: v.optional(finite),
  subrole: v.enum(WindowSubrole),
  menus: v.fallback(v.optional(menus), undefined),
  browserUrl: v.fallback(v.optional(webAddress), undefined),
  surfaceType: v.optional(v.enum(SurfaceType), SurfaceType.WINDOW),
  /** Empty when the sharer sent none. */
  canonicalId: v.optional(shortText, ''),
})

export const fileDescription = {
  ...v.entriesFromList(['fileId', 'fileType', 'senderId', 'senderName', 'messageId'], shortText),
  fileName,
  fileSize: between(0, FileTransferConstants.MAX_FILE_SIZE),
  totalChunks: between(0, chunksOfLargestFile),
}
