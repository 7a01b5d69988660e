/** Each pattern captures what stays in front of the secret. */
const secrets = [
  // A JSON web token.
  /()\beyJ[\w-]+\.[\w-]+\.[\w-]*/g,
  /(\bBearer )[\w.~+/=-]+/g,
  // The query of a link can sign a user in or admit a stranger to a room. Only the process addresses keep theirs.
  /(\b(?:https?|wss?|orvelle):\/\/[^\s"'?#]{1,300}[?#])(?!window\.id=)[^\s"'\\]+/gi,
  // An invite never expires. The second pattern is that of the web address.
  /(\b(?:orvelle|ov):\/\/invite\/+[^\s"'\\/?#]*\/+)[^\s"'\\?#]+/gi,
  /(\bhttps?:\/\/[^\s"'\\/?#]+\/[^\s"'\\/?#]+\/)[0-9a-f]{32}\b/gi,
  // A named value, in a query, in JSON or in a printed object.
  /((?:token|password|secret|credential|jwt|oobCode)\\?["']?\s?[=:]\s?\\?["']?)[^\s"'\\&,]+/gi,
  // The keys of a WebRTC connection.
  /(ice-pwd:|\bpwd=\\?["'])[\w+/]+/g,
]

/** Most texts have none of the signs that the patterns need. */
const mayHoldSecret = /[:=]|eyJ|Bearer /

/** Replaces whatever looks like a secret in a string that is about to leave the machine. */
export const maskSecretsInText = (text: string): string =>
  mayHoldSecret.test(text) ? secrets.reduce((masked, secret) => masked.replace(secret, '$1[redacted]'), text) : text
