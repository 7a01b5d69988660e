/** The first argument of a command line that holds a link, whole. */
export function findLink(argv: readonly string[]): string | undefined {
  return argv.find((argument) => argument.includes('orvelle://') || argument.includes('ov://'))
}

/** A link as it may stand in a log: one that signs a user in is cut after its host. */
export function withoutToken(link: string): string {
  return link.match(/\b(?:orvelle|ov):\/\/auth(?![\w.-])/i)?.[0] ?? link
}
