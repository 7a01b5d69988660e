/** The members' colours, the same on every machine. A colour id indexes this list and wraps around. */
const palette = [
  { regular: '#9D28B2', dark: '#7E208E' },
  { regular: '#008578', dark: '#006A60' },
  { regular: '#D0144B', dark: '#A6103C' },
  { regular: '#574AE2', dark: '#463BB5' },
  { regular: '#CE4301', dark: '#A53601' },
  { regular: '#0D78C7', dark: '#0A609F' },
  { regular: '#0A8940', dark: '#086E33' },
  { regular: '#FF960C', dark: '#CC780A' },
] as const

/** The only member colour too bright for white text. */
const orange = palette[7]

export type ColorVariant = 'regular' | 'dark'

export function colorForId(colorId: number, variant: ColorVariant = 'regular'): string {
  return entryOf(colorId)?.[variant] ?? 'transparent'
}

export function textColorForId(colorId: number): string {
  return entryOf(colorId) === orange ? '#252525' : '#FFFFFF'
}

/** The regular colour as 0xRRGGBB, the form that native code takes; white for a member without a colour. */
export function numericColorForId(colorId: number): number {
  return parseInt(entryOf(colorId)?.regular.slice(1) ?? 'FFFFFF', 16)
}

/** Ids come from peers, so anything but a non-negative integer counts as no colour. */
function entryOf(colorId: number) {
  return Number.isInteger(colorId) && colorId >= 0 ? palette[colorId % palette.length] : undefined
}
