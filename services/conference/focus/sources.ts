import type { Element } from 'ltx'
import { element } from '../signalling/element.ts'

export const mediaKinds = ['audio', 'video'] as const
export type Media = (typeof mediaKinds)[number]

/** One RTP stream that a member announces. */
interface Source {
  media: Media
  ssrc: number
  name: string | undefined
  parameters: [name: string, value: string][]
}

/** A group of streams. In an "FID" group the second stream retransmits lost packets of the first. */
interface SourceGroup {
  media: Media
  semantics: string
  ssrcs: number[]
}

export type Announced = Source | SourceGroup

const sourcesNamespace = 'urn:xmpp:jingle:apps:rtp:ssma:0'

/** Enough for the library's sources, and small enough to send to every member who joins. */
const parameterLimit = 10
const textLimit = 300

/** Parses the sources in a Jingle message. A source's name is ignored unless it begins with its owner's id. */
export function parseSources(jingle: Element, ownerId: string): Announced[] {
  const announced: Announced[] = []
  for (const content of jingle.getChildren('content')) {
    const description = content.getChild('description')
    const media = mediaKinds.find((kind) => kind === (description?.attrs.media ?? content.attrs.name))
    if (!description || !media) continue
    for (const source of description.getChildren('source')) {
      const parameters = source
        .getChildren('parameter')
        .slice(0, parameterLimit)
        .map(({ attrs }): [string, string] => [plain(attrs.name), plain(attrs.value)])
      const ssrc = Number(source.attrs.ssrc)
      const name = plain(source.attrs.name)
      const isOwn = name.startsWith(`${ownerId}-`)
      if (isSsrc(ssrc)) announced.push({ media, ssrc, name: isOwn ? name : undefined, parameters })
    }
    for (const group of description.getChildren('ssrc-group')) {
      const ssrcs = group.getChildren('source').map((source) => Number(source.attrs.ssrc))
      if (ssrcs.length > 0 && ssrcs.length <= parameterLimit && ssrcs.every(isSsrc)) {
        announced.push({ media, semantics: plain(group.attrs.semantics), ssrcs })
      }
    }
  }
  return announced
}

/** Other members copy these strings into their SDP, where a line break would inject attributes. */
const plain = (text: unknown): string =>
  String(text ?? '')
    .replace(/[^ -~]/g, '')
    .slice(0, textLimit)

const isSsrc = (value: number): boolean => Number.isInteger(value) && value > 0 && value < 2 ** 32

/** The SSRCs of a source or group. */
export const ssrcsOf = (announced: Announced): number[] => ('ssrcs' in announced ? announced.ssrcs : [announced.ssrc])

/** Describes a source to another member, with its owner's address. */
export function describeSource(announced: Announced, ownerAddress: string): Element {
  if ('ssrcs' in announced) {
    const members = announced.ssrcs.map((ssrc) => element('source', { ssrc }))
    return element('ssrc-group', { xmlns: sourcesNamespace, semantics: announced.semantics }, ...members)
  }
  const { ssrc, name, parameters } = announced
  return element(
    'source',
    { xmlns: sourcesNamespace, ssrc, name },
    ...parameters.map(([key, value]) => element('parameter', { name: key, value })),
    element('ssrc-info', { xmlns: 'http://jitsi.org/jitmeet', owner: ownerAddress }),
  )
}
