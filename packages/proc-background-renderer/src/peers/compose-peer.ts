import type { ComposedControl } from '../control/compose-control.ts'
import type { Sharing } from '../sharing/sharing.ts'
import type { LocalTerminals } from '../terminals/local-terminals.ts'
import { remoteTerminals } from '../terminals/remote-terminals.ts'
import type { RemoteSurfaces } from '../viewing/remote-surfaces.ts'
import type { Viewing } from '../viewing/viewing.ts'
import type { FeatureHandlers } from './peer-channel.ts'
import type { Peer } from './peer.ts'

/** What the features keep for one member. Each part ends with the peer's scope. */
export interface PeerParts {
  handlers: FeatureHandlers
  surfaces: RemoteSurfaces
}

export interface PeerFeatures {
  following: { requestToFollow(peer: Peer): void }
  sharing: Pick<Sharing, 'forMember'>
  control: Pick<ComposedControl, 'addPeer'>
  viewing: Pick<Viewing, 'addPeer'>
  terminals: Pick<LocalTerminals, 'addPeer'>
}

/** Creates the features' parts for a member who has joined, and says which part handles which message. */
export function composePeer(peer: Peer, features: PeerFeatures): PeerParts {
  const stream = features.sharing.forMember(peer)
  const control = features.control.addPeer(peer)
  const theirTerminals = remoteTerminals(peer)
  const surfaces = features.viewing.addPeer(peer, control.tools, theirTerminals.openView)
  return {
    surfaces,
    handlers: {
      ...control.handlers,
      ...theirTerminals.handlers,
      ...features.terminals.addPeer(peer),
      WINDOW_BOUNDS_EVENT: (message) => surfaces.onBounds(message),
      STREAM_PUBLISH_FAILED: () => stream.reShare(),
      REQUEST_FOLLOW: () => features.following.requestToFollow(peer),
    },
  }
}
