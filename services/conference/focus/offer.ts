import type { Element } from 'ltx'
import type { MediaAddress } from '../bridge/media-link.ts'
import { element, namespaces } from '../signalling/element.ts'
import { type Media, mediaKinds } from './sources.ts'

/** The RTP header extensions that the bridge reads, by their number. */
export const extensions = { audioLevel: 1, transportNumber: 5 } as const

/** The payload type of speech. */
export const voiceFormat = { id: 111 } as const

/** The payload types of video, and those in which its lost packets are repeated. */
export const videoFormats = { VP8: { id: 100, repeatId: 96 }, VP9: { id: 101, repeatId: 97 } } as const

const videoFeedback = ['nack', 'nack pli', 'goog-remb', 'transport-cc']

interface Format {
  id: number
  name: string
  clockrate: number
  channels?: number
  parameters?: Record<string, string | number>
  feedback?: string[]
}

/** All members get the same payload types, so that the bridge needn't rewrite them. */
const formats: Record<Media, Format[]> = {
  audio: [
    { id: voiceFormat.id, name: 'opus', clockrate: 48000, channels: 2, parameters: { minptime: 10, useinbandfec: 1 } },
  ],
  video: [
    { id: videoFormats.VP8.id, name: 'VP8', clockrate: 90000, feedback: videoFeedback },
    {
      id: videoFormats.VP9.id,
      name: 'VP9',
      clockrate: 90000,
      parameters: { 'profile-id': 0 },
      feedback: videoFeedback,
    },
    ...Object.values(videoFormats).map(({ id, repeatId }) => ({
      id: repeatId,
      name: 'rtx',
      clockrate: 90000,
      parameters: { apt: id },
    })),
  ],
}

const extensionAddresses: Record<Media, [number, string][]> = {
  audio: [[extensions.audioLevel, 'urn:ietf:params:rtp-hdrext:ssrc-audio-level']],
  video: [
    [extensions.transportNumber, 'http://www.ietf.org/id/draft-holmer-rmcat-transport-wide-cc-extensions-01'],
    // Only for the members. Without it, VP9 shows their cameras in colours that are too dark.
    [6, 'http://www.webrtc.org/experiments/rtp-hdrext/color-space'],
  ],
}

export interface Offer {
  sessionId: string
  focusAddress: string
  /** The bridge's addresses for media and for messages. */
  media: MediaAddress
  channelUrl: string
  region: string
  /** The other members' sources. */
  sources: Record<Media, Element[]>
}

/** Invites a member to exchange media with the bridge. */
export function offerSession({ sessionId, focusAddress, media, channelUrl, region, sources }: Offer): Element {
  const contents = mediaKinds.map((kind) =>
    element(
      'content',
      { creator: 'initiator', name: kind, senders: 'both' },
      element(
        'description',
        { xmlns: 'urn:xmpp:jingle:apps:rtp:1', media: kind },
        ...formats[kind].map(describeFormat),
        ...extensionAddresses[kind].map(([id, uri]) =>
          element('rtp-hdrext', { xmlns: 'urn:xmpp:jingle:apps:rtp:rtp-hdrext:0', id, uri }),
        ),
        element('rtcp-mux'),
        describeBridge(kind),
        ...sources[kind],
      ),
      describeTransport(media, channelUrl),
    ),
  )
  return element(
    'jingle',
    { xmlns: namespaces.jingle, action: 'session-initiate', initiator: focusAddress, sid: sessionId },
    element(
      'group',
      { xmlns: 'urn:xmpp:jingle:apps:grouping:0', semantics: 'BUNDLE' },
      ...mediaKinds.map((name) => element('content', { name })),
    ),
    ...contents,
    element('bridge-session', { xmlns: namespaces.focus, id: sessionId, region }),
  )
}

const describeFormat = ({ id, name, clockrate, channels = 1, parameters = {}, feedback = [] }: Format): Element =>
  element(
    'payload-type',
    { id, name, clockrate, channels },
    ...Object.entries(parameters).map(([key, value]) => element('parameter', { name: key, value })),
    ...feedback.map((words) => {
      const [type, subtype] = words.split(' ')
      return element('rtcp-fb', { xmlns: 'urn:xmpp:jingle:apps:rtp:rtcp-fb:0', type, subtype })
    }),
  )

/** A placeholder source of the bridge that never carries media. The library expects one in each section. */
const describeBridge = (kind: Media): Element =>
  element(
    'source',
    { xmlns: 'urn:xmpp:jingle:apps:rtp:ssma:0', ssrc: kind === 'audio' ? 11 : 12, name: `jvb-${kind[0]}0` },
    element('parameter', { name: 'msid', value: `mixedmslabel mixedlabel${kind}0` }),
    element('ssrc-info', { xmlns: 'http://jitsi.org/jitmeet', owner: 'jvb' }),
  )

const describeTransport = ({ ufrag, pwd, fingerprint, candidates }: MediaAddress, channelUrl: string): Element =>
  element(
    'transport',
    { xmlns: 'urn:xmpp:jingle:transports:ice-udp:1', ufrag, pwd },
    element('rtcp-mux'),
    element(
      'fingerprint',
      { xmlns: 'urn:xmpp:jingle:apps:dtls:0', hash: fingerprint.hash, setup: 'actpass' },
      fingerprint.value,
    ),
    element('web-socket', { xmlns: 'http://jitsi.org/protocol/colibri', url: channelUrl }),
    ...candidates.map((candidate, index) =>
      element('candidate', { ...candidate, component: 1, generation: 0, network: 0, id: `c${index}` }),
    ),
  )
