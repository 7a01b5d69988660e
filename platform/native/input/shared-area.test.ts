import { expect, test } from 'vitest'
import { type SharedArea, takesClicks, takesKeys, type WindowInArea } from './shared-area.ts'

const bounds = { x: 100, y: 0, width: 500, height: 400 }
const region: SharedArea = { kind: 'region', bounds }
const display: SharedArea = { kind: 'display', bounds }
const inside = { x: 200, y: 100, width: 300, height: 200 }
const strip = { x: 580, y: 100, width: 300, height: 200 }
const beside = { x: 600, y: 100, width: 300, height: 200 }

test.for<[string, SharedArea, Partial<WindowInArea>, [takesKeys: boolean, takesClicks: boolean]]>([
  ['a window in the region', region, { bounds: inside }, [true, true]],
  ['a window behind another one', region, { bounds: inside, isSeen: false }, [false, true]],
  ['a window of which a strip reaches in', region, { bounds: strip }, [false, true]],
  ['the same, once the member has clicked it', region, { bounds: strip, isChosen: true }, [true, true]],
  ['a window that has left the region since', region, { bounds: beside, isChosen: true }, [false, true]],
  ['a window on another display', display, { bounds: beside }, [false, true]],
  ["one of Orvelle's own windows in the region", region, { bounds: inside, isOurs: true }, [false, false]],
  ['the same on a shared display', display, { bounds: inside, isOurs: true }, [true, true]],
])('%s', ([, area, fields, expected]) => {
  const window = { bounds: inside, isOurs: false, isSeen: true, isChosen: false, ...fields }
  expect([takesKeys(area, window), takesClicks(area.kind, window.isOurs)]).toEqual(expected)
})
