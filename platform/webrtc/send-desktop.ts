import { isDeepStrictEqual } from 'node:util'
import type { CaptureEvents, DesktopCapture } from '@orvelle/native/capture/desktop-capture.ts'
import type wrtc from '@roamhq/wrtc'
import { PictureLink } from './picture-link.ts'
import { PictureRelay } from './picture-relay.ts'

interface DesktopTrack {
  track: MediaStreamTrack
  source: wrtc.nonstandard.RTCVideoSource
  capture(): Pick<DesktopCapture, 'setReceivers' | 'noteShown'> | undefined
}

/** Nobody is in a conference under this name. */
const directViewer = 'direct'

/** Returns listeners that send the pictures of a capture: without loss to those who take them, and else as video. */
export function sendDesktop({ track, source, capture }: DesktopTrack): Omit<CaptureEvents, 'onLost'> {
  let link: PictureLink | undefined
  let relay: PictureRelay | undefined
  let receivers: string[] = []

  function noteShown(viewer: string, takenAt: number) {
    if (!receivers.includes(viewer)) findReceivers() // Costly, and there are hundreds of answers a second.
    capture()?.noteShown(viewer, takenAt)
  }
  /** Direct connections and other members come and go during a capture. */
  function findReceivers() {
    const links = PictureLink.ofSent(track)
    const found = links.find(({ isOpen }) => isOpen)
    const [formerLink, formerRelay] = [link, relay]
    link = found
    relay = links.some((other) => other !== found) ? PictureRelay.current : undefined
    const wanted = [...(link ? [directViewer] : []), ...(relay?.receivers ?? [])]
    if (!isDeepStrictEqual(wanted, receivers)) capture()?.setReceivers((receivers = wanted))
    if (link !== formerLink) link?.listen((takenAt) => noteShown(directViewer, takenAt))
    if (relay !== formerRelay) relay?.listen(noteShown)
  }
  return {
    onFrame(frame) {
      findReceivers()
      source.onFrame(frame)
    },
    onExactPicture({ packed, viewers }) {
      findReceivers()
      if (viewers.includes(directViewer)) link?.send(packed)
      const others = viewers.filter((viewer) => viewer !== directViewer)
      if (others.length > 0) relay?.send(packed, others)
    },
  }
}
