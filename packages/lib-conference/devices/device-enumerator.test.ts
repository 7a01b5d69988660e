import { expect, test } from 'vitest'
import { cleanDeviceLabel } from './device-enumerator.ts'

test.each([
  ['Headset (046d:0a8f)', 'Headset'],
  ['Default - Speakers', 'Same as System (Speakers)'],
  ['Default - Headset (046d:0a8f) ', 'Same as System (Headset)'],
  [' Camera (front) ', 'Camera (front)'],
])('the device "%s" is shown as "%s"', (label, shown) => {
  expect(cleanDeviceLabel(label)).toBe(shown)
})
