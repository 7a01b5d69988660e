import { expect, test } from 'vitest'
import { colorForId, numericColorForId, textColorForId } from './user-colors.ts'

test.each([
  { id: 0, regular: '#9D28B2', dark: '#7E208E', text: '#FFFFFF', number: 0x9d28b2 },
  { id: 1, regular: '#008578', dark: '#006A60', text: '#FFFFFF', number: 0x008578 },
  { id: 8, regular: '#9D28B2', dark: '#7E208E', text: '#FFFFFF', number: 0x9d28b2 },
  { id: 15, regular: '#FF960C', dark: '#CC780A', text: '#252525', number: 0xff960c },
  ...[-1, -2, 1.5, NaN, Infinity, '3' as unknown as number].map((id) => ({
    id,
    regular: 'transparent',
    dark: 'transparent',
    text: '#FFFFFF',
    number: 0xffffff,
  })),
])('colour id $id is $regular', ({ id, regular, dark, text, number }) => {
  expect([colorForId(id), colorForId(id, 'dark'), textColorForId(id), numericColorForId(id)]).toEqual([
    regular,
    dark,
    text,
    number,
  ])
})
