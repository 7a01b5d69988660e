/** The product's mark, in a box of 192 × 160: an O of two halves that have come side by side. */
export const mark = {
  width: 192,
  height: 160,
  lineWidth: 36,
  halves: ['M120.3 25.9A52 52 0 0 0 68.3 116', 'M123.7 44A52 52 0 0 1 71.7 134.1'],
} as const
