/** The text with the tokens and passwords of its addresses blotted out. */
export const maskAddressSecrets = (text: string): string =>
  text.replace(/([?&](?:token|pwd)=)[^&\s"']*/g, '$1[redacted]')
