/** The URL schemes of the application's links. */
export const linkSchemes = ['ov', 'orvelle']

/** Returns the first command-line argument that contains an application link. */
export function findLink(argv: readonly string[]): string | undefined {
  return argv.find((argument) => linkSchemes.some((scheme) => argument.includes(`${scheme}://`)))
}

/** Returns the arguments for another start: the link that started this run has been handled. */
export const withoutLinks = (argv: readonly string[]) => argv.filter((argument) => !findLink([argument]))

/** What can be logged of a sign-in link and of both kinds of invite. The last part of those admits to the account or room. */
const harmlessStart = /\b(?:orvelle|ov):\/\/(?:auth(?![\w.-])|invite\/+[^/?#]*)|^https?:\/\/[^/?#]*\/+[^/?#]*/i

/** Makes a link safe to log. */
export function withoutToken(link: string): string {
  return harmlessStart.exec(link)?.[0] ?? link
}
