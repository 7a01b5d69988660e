import type { CaptureEvents } from '@orvelle/native/capture/desktop-capture.ts'
import type wrtc from '@roamhq/wrtc'
import { PictureLink } from './picture-link.ts'

interface DesktopTrack {
  track: MediaStreamTrack
  source: wrtc.nonstandard.RTCVideoSource
  /** Called with what the viewer on a direct connection shows, as `DesktopCapture.noteShown` expects it. */
  noteShown(takenAt: number | undefined): void
}

/** Returns listeners that send the pictures of a capture: without loss to a viewer who takes them, and else as video. */
export function sendDesktop({ track, source, noteShown }: DesktopTrack): CaptureEvents {
  let viewer: PictureLink | undefined
  /** Direct connections come and go during a capture. */
  function findViewer() {
    const links = PictureLink.ofSent(track)
    const found = links.find(({ isOpen }) => isOpen)
    if (found !== viewer) {
      viewer = found
      noteShown(undefined)
      viewer?.listen(noteShown)
    }
    return { viewer, isAlone: links.length === 1 }
  }
  return {
    onFrame(frame, isExact) {
      const { viewer, isAlone } = findViewer()
      if (!viewer || !isAlone || !isExact) source.onFrame(frame)
    },
    onExactPicture: (picture) => findViewer().viewer?.send(picture),
  }
}
