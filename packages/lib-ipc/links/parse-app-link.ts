import type { AppLink } from '../contracts/types/invitations.ts'
import { standardJoinHost } from '../settings/installation-settings.ts'
import { installation } from '../settings/installation.ts'

/** Parses any kind of application link. A string that is not a link yields an invalid invite. */
export function parseAppLink(text: string, joinHost = installation().settings.joinHost): AppLink {
  if (text.startsWith('orvelle://invite-your-team')) {
    return { urlType: 'openDialog', dialog: 'invite-your-team', isValid: true }
  }
  if (text.startsWith('orvelle://call')) {
    const uid = splitAddress(text)?.segments[0]
    return { urlType: 'call', isValid: uid !== undefined, ...(uid !== undefined && { uid }) }
  }
  if (text.startsWith('orvelle://auth')) {
    const tokenId = splitAddress(text)?.segments[0]
    return { urlType: 'auth', isValid: true, ...(tokenId !== undefined && { tokenId }) }
  }
  return parseInviteLink(text, joinHost)
}

/** Parses an invite: `https://JOINHOST/NAME/ID`, the same without a scheme, or `orvelle://invite/NAME/ID`. */
export function parseInviteLink(text: string, joinHost = installation().settings.joinHost): AppLink {
  const address = splitAddress(text.startsWith(`${joinHost}/`) ? `https://${text}` : text)
  const [name, inviteId] = address?.segments ?? []
  const isInvite = address && ['invite', joinHost, standardJoinHost].includes(address.host)
  if (!isInvite || !name || !inviteId) return { urlType: 'invite', isValid: false }
  const link = { urlType: 'invite', isValid: true, name: decode(name), inviteId } as const
  return address.query.has('slack') ? { ...link, isSlackLink: true } : link
}

/**
 * URL parsers disagree about custom schemes (some find no host, some encode the path), so our own schemes are split
 * with a regular expression.
 */
function splitAddress(text: string) {
  const own = /^(?:orvelle|ov):\/\/([^/?#]*)([^?#]*)(?:\?([^#]*))?/i.exec(text)
  if (own) return { host: own[1]!.toLowerCase(), segments: segmentsOf(own[2]!), query: new URLSearchParams(own[3]) }
  const address = URL.parse(text)
  return address && { host: address.host, segments: segmentsOf(address.pathname), query: address.searchParams }
}

const segmentsOf = (path: string) => path.split('/').filter(Boolean)

function decode(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    return text // show a malformed name undecoded rather than not at all
  }
}
