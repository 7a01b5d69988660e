import { expect, test } from 'vitest'
import { getProcessIdentity, identityToUrl } from './process-identity.ts'

const page = 'http://orvelle.localhost/proc-settings/index.html'

test.each([
  [undefined, { name: 'main' }, 'orvelle://main'],
  [`${page}?window.name=settings&webContents.id=5`, { name: 'unknown-process' }, 'orvelle://unknown-process'],
  [
    `${page}?window.name=settings&window.id=3&webContents.id=5`,
    { name: 'settings', windowId: 3, webContentsId: 5 },
    'orvelle://settings?window.id=3&webContents.id=5',
  ],
])('the process at %s', (address, identity, url) => {
  expect(getProcessIdentity(address)).toEqual(identity)
  expect(identityToUrl(identity)).toBe(url)
})
