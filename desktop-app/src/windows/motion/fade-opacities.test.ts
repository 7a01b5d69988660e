import { expect, test } from 'vitest'
import { fadeOpacities } from './fade-opacities.ts'

test('a fade of 175 ms takes ten steps, slow at first, and ends exactly at its target', () => {
  const rounded = (opacities: number[]) => opacities.map((opacity) => Number(opacity.toFixed(3)))
  const out = [0.988, 0.951, 0.891, 0.809, 0.707, 0.588, 0.454, 0.309, 0.156, 0]

  expect(rounded(fadeOpacities(1, 0, 175))).toEqual(out)
  expect(rounded(fadeOpacities(0, 1, 175))).toEqual(rounded(out.map((opacity) => 1 - opacity)))
  expect(fadeOpacities(0, 1, 175).at(-1)).toBe(1)
  expect(fadeOpacities(1, 0, 10)).toEqual([0])
})
