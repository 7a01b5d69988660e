import { expect, test } from 'vitest'
import { loginPageAddress } from './login-page-address.ts'

const localCloud = 'http://127.0.0.1:21080'

test.each([
  ['https://login.example/a?tenant=1', 'Ann & Bob', 'https://login.example/a?tenant=1&username=Ann+%26+Bob'],
  ['https://login.example/a?x=%20', undefined, 'https://login.example/a?x=%20'],
  [`${localCloud}/google/v2/index.html`, undefined, `${localCloud}/google/v2/index.html`],
])('%s for %s', (text, userName, address) => {
  expect(loginPageAddress(text, userName, localCloud).href).toBe(address)
})

test.each(['http://login.example/', 'http://127.0.0.1:80/', 'file:///etc/passwd', 'ms-settings:privacy', 'login', ''])(
  '"%s" is not opened',
  (text) => expect(() => loginPageAddress(text, undefined, localCloud)).toThrow('Invalid login page address'),
)

test('test builds also open pages on this machine', () => {
  expect(loginPageAddress('http://localhost:9/a', undefined, undefined, true).port).toBe('9')
  expect(() => loginPageAddress('http://login.example/', undefined, undefined, true)).toThrow()
})
