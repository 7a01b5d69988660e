/** Returns the first command-line argument that contains an application link. */
export function findLink(argv: readonly string[]): string | undefined {
  return argv.find((argument) => argument.includes('orvelle://') || argument.includes('ov://'))
}

/** Makes a link safe to log: a sign-in link is cut after its host. */
export function withoutToken(link: string): string {
  return link.match(/\b(?:orvelle|ov):\/\/auth(?![\w.-])/i)?.[0] ?? link
}
