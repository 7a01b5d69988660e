import type { Element } from 'ltx'
import { element } from '../signalling/element.ts'

export const mediaKinds = ['audio', 'video'] as const
export type Media = (typeof mediaKinds)[number]

/** One RTP stream that a member announces. */
export interface Source {
  media: Media
  ssrc: number
  name: string | undefined
  parameters: [name: string, value: string][]
}

/** Streams that belong together; of "FID" the second repeats lost packets of the first. */
export interface SourceGroup {
  media: Media
  semantics: string
  ssrcs: number[]
}

export type Announced = Source | SourceGroup

const sourcesNamespace = 'urn:xmpp:jingle:apps:rtp:ssma:0'

/** Enough for any source of the library's, and little enough to be repeated to everybody who comes. */
const parameterLimit = 10
const textLimit = 300

/** What the contents of a Jingle message announce. A source's name begins with its owner's id, or doesn't count. */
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

/** The others write these texts into descriptions whose lines are commands. */
const plain = (text: unknown): string =>
  String(text ?? '')
    .replace(/[^ -~]/g, '')
    .slice(0, textLimit)

const isSsrc = (value: number): boolean => Number.isInteger(value) && value > 0 && value < 2 ** 32

/** The streams that something announced is about. */
export const ssrcsOf = (announced: Announced): number[] => ('ssrcs' in announced ? announced.ssrcs : [announced.ssrc])

/** The same for another member, with the address of the one whose it is. */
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
