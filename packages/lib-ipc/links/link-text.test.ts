import { expect, test } from 'vitest'
import { findLink, withoutToken } from './link-text.ts'

test.each([
  [['node', 'main.ts'], undefined],
  [['node', 'main.ts', 'ov://a', 'orvelle://b'], 'ov://a'],
  [['node', '--link=orvelle://invite/a/b'], '--link=orvelle://invite/a/b'],
])('the link of %j is %j', (argv, link) => expect(findLink(argv)).toBe(link))

test.each([
  ['orvelle://auth/t0ken', 'orvelle://auth'],
  ['OV://auth?x=t0ken', 'OV://auth'],
  ['--link=orvelle://auth/t0ken', 'orvelle://auth'],
  ['orvelle://invite/authors/1', 'orvelle://invite/authors'],
  ['https://join.example/kitchen/1?slack', 'https://join.example/kitchen'],
  ['orvelle://call/ann', 'orvelle://call/ann'],
])('%s is logged as %s', (link, logged) => expect(withoutToken(link)).toBe(logged))
