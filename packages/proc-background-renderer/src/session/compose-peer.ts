import type { ComposedControl } from '../control/compose-control.ts'
import type { FeatureHandlers } from '../peers/peer-channel.ts'
import type { Peer } from '../peers/peer.ts'
import type { Sharing } from '../sharing/sharing.ts'
import type { LocalTerminals } from '../terminals/local-terminals.ts'
import { remoteTerminals } from '../terminals/remote-terminals.ts'
import type { Viewing } from '../viewing/viewing.ts'

export interface PeerFeatures {
  following: { requestToFollow(peer: Peer): void }
  sharing: Pick<Sharing, 'addPeer'>
  control: Pick<ComposedControl, 'addPeer'>
  viewing: Pick<Viewing, 'addPeer'>
  terminals: Pick<LocalTerminals, 'addPeer'>
}

/** Creates the features' parts for a member who has joined, and says which part handles which message. */
export function composePeer(peer: Peer, features: PeerFeatures) {
  const sharing = features.sharing.addPeer(peer)
  const control = features.control.addPeer(peer)
  const theirTerminals = remoteTerminals(peer)
  const surfaces = features.viewing.addPeer(peer, control.tools, theirTerminals.openView)
  const handlers: FeatureHandlers = {
    ...sharing,
    ...control.handlers,
    ...theirTerminals.handlers,
    ...features.terminals.addPeer(peer),
    WINDOW_BOUNDS_EVENT: (message) => surfaces.onBounds(message),
    INPUT_DELAY_EVENT: (message) => surfaces.onInputDelay(message),
    REQUEST_FOLLOW: () => features.following.requestToFollow(peer),
  }
  return { handlers, surfaces }
}
export type PeerParts = ReturnType<typeof composePeer>
