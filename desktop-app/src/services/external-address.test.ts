import { expect, test } from 'vitest'
import { externalAddress } from './external-address.ts'

test.each(['https://a.example/b?c', 'mailto:a@b.example', 'ms-settings:privacy-webcam', 'ftp://a.example/'])(
  '%s is opened',
  (address) => expect(externalAddress(address)).toBe(address),
)

test.each(['file:///etc/passwd', 'javascript:alert(1)', ' FILE:///x', 'vnc://a', 'ov://invite', '/usr/bin/x', ''])(
  '"%s" is refused',
  (address) => expect(() => externalAddress(address)).toThrow(),
)
