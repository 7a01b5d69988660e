import { expect, test } from 'vitest'
import { parseAppLink } from './parse-app-link.ts'

const invalidInvite = { urlType: 'invite', isValid: false }
const kitchen = { urlType: 'invite', isValid: true, name: 'Kitchen', inviteId: 'k1' }

test.each([
  ['orvelle://invite/Our%20room/k1', { ...kitchen, name: 'Our room' }],
  ['ov://invite/Kitchen/k1', kitchen],
  ['https://join.example/Kitchen/k1?isSlack=true', kitchen],
  ['join.example/Kitchen/k1?slack=0', { ...kitchen, isSlackLink: true }],
  ['https://join.example/100%zz/k1', { ...kitchen, name: '100%zz' }],
  ['orvelle://invite/Kitchen', invalidInvite],
  ['https://other.example/Kitchen/k1', invalidInvite],
  ['https://join.example:x/Kitchen/k1', invalidInvite],
  ['kQ3mT8vRzLwe5YdN2', invalidInvite],
  ['ov://call/ann', invalidInvite],
  ['orvelle://call/ann', { urlType: 'call', isValid: true, uid: 'ann' }],
  ['orvelle://call:x', { urlType: 'call', isValid: false }],
  ['orvelle://auth/t1/', { urlType: 'auth', isValid: true, tokenId: 't1' }],
  ['orvelle://auth', { urlType: 'auth', isValid: true }],
  ['orvelle://invite-your-team?from=mail', { urlType: 'openDialog', isValid: true, dialog: 'invite-your-team' }],
])('%s', (text, link) => expect(parseAppLink(text, 'join.example')).toEqual(link))
