import { expect, test } from 'vitest'
import { maskSecretsInText } from './mask-secrets-in-text.ts'

test.each([
  ['refused eyJhbGciOi.eyJzdWIi.c2ln-_ twice', 'refused [redacted] twice'],
  ['Authorization: Bearer a1.b2', 'Authorization: Bearer [redacted]'],
  ['url="orvelle://auth?code=abc&x=1" n=2', 'url="orvelle://auth?[redacted]" n=2'],
  [`to https://a.example:1/My-room/${'0a'.repeat(16)}`, 'to https://a.example:1/My-room/[redacted]'],
  ['Handling orvelle://invite/My%20room/abc-1 now', 'Handling orvelle://invite/My%20room/[redacted] now'],
  ['wss://team.example/xmpp?room=a failed', 'wss://team.example/xmpp?[redacted] failed'],
  ['{"idToken":"abc","uid":"u"}', '{"idToken":"[redacted]","uid":"u"}'],
  ['body="{\\"password\\":\\"abc\\"}"', 'body="{\\"password\\":\\"[redacted]\\"}"'],
  ['a=ice-pwd:ab+/c\r\na=mid:0', 'a=ice-pwd:[redacted]\r\na=mid:0'],
])('%s', (text, masked) => {
  expect(maskSecretsInText(text)).toBe(masked)
})

test.each(['orvelle://settings?window.id=3&webContents.id=7', 'The token has expired', 'at http://a/b.js:1:2'])(
  '%s stays',
  (text) => expect(maskSecretsInText(text)).toBe(text),
)
