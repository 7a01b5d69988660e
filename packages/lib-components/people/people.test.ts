import { expect, test } from 'vitest'
import { photoStyle } from './photo-style.ts'
import { firstNameOf, initialsOf } from './user-names.ts'

test.each([
  { name: undefined, first: '', initials: '' },
  { name: '', first: '', initials: '' },
  { name: '   ', first: '', initials: '' },
  { name: 'ada', first: 'ada', initials: 'A' },
  { name: ' ada  king lovelace ', first: 'ada', initials: 'AK' },
  { name: '👩‍💻 ada', first: '👩‍💻', initials: '👩‍💻A' },
  { name: 'ada\tking', first: 'ada\tking', initials: 'A' },
])('"$name" is "$first", in short "$initials"', ({ name, first, initials }) => {
  expect([firstNameOf({ name }), initialsOf(name)]).toEqual([first, initials])
})

const google = 'https://lh3.googleusercontent.com/a/x'
test.each([
  [null, undefined],
  ['', undefined],
  ['https://example.com/a=s96-c', 'https://example.com/a=s96-c'],
  [`${google}=s96-c`, `${google}=s500`],
  [google, `${google}=s500`],
  ['https://example.com/"),url("https://spy\\\n\r\f', 'https://example.com/%22),url(%22https://spy%5C%0A%0D%0C'],
])('the photo %j is drawn from %j', (photo, address) => {
  expect(photoStyle(photo)?.backgroundImage).toBe(address && `url("${address}")`)
})
