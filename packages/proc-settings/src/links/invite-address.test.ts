import { parseInviteLink } from '@orvelle/lib-ipc/links/parse-app-link.ts'
import { expect, test } from 'vitest'
import { inviteAddress } from './invite-address.ts'

test.each([
  ["Alpha's Team & Co.", 'Alphas-Team-Co.'],
  [' Team  Ä ', '-Team-'],
  ['a - b!', 'a-b!'],
  ['.', '-'],
  ['..', '-'],
  ["'''", '-'],
])('the link to %j is read back with the name %j', (name, slug) => {
  const link = inviteAddress('join.example', { name }, 'id')
  expect(parseInviteLink(link, 'join.example')).toEqual({
    urlType: 'invite',
    isValid: true,
    name: slug,
    inviteId: 'id',
  })
})
