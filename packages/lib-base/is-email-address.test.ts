import { expect, test } from 'vitest'
import { isEmailAddress } from './is-email-address.ts'

test.each([
  'ann@example.com',
  "ann.o'neill+orvelle@mail.example.co.uk",
  'jörg@bücher.example',
  'अन्ना@उदाहरण.भारत',
  `${'a'.repeat(242)}@example.com`,
])('%s is an e-mail address', (text) => expect(isEmailAddress(text)).toBe(true))

test.each([
  '',
  'ann',
  'ann@',
  '@example.com',
  'ann@example',
  'ann@example.',
  'ann@.com',
  'ann@-example.com',
  'ann@@example.com',
  'ann@example.combob@example.com',
  'ann@example.com;bob@example.com',
  'ann..b@example.com',
  '.ann@example.com',
  ' ann@example.com',
  'ann@example.com\n',
  'Ann <ann@example.com>',
  `${'a'.repeat(243)}@example.com`,
])('%j is not an e-mail address', (text) => expect(isEmailAddress(text)).toBe(false))
