/** Redacts the tokens and passwords of any URLs in the string. */
export const maskAddressSecrets = (text: string): string =>
  text.replace(/([?&](?:token|pwd)=)[^&\s"']*/g, '$1[redacted]')
