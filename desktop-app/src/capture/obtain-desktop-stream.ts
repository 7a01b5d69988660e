import type { OrvelleDisplay } from '@orvelle/lib-ipc/contracts/types/displays.ts'
import { reportMessage } from '@orvelle/lib-ipc/logging/error-report-client.ts'
import { getUserMedia } from '@orvelle/webrtc/get-user-media.ts'

const emptyBounds = { x: 0, y: 0, width: 0, height: 0 }

/** The display whose windows the capture conference captures. */
export const captureDisplay: { info: OrvelleDisplay } = {
  info: { displayId: 0, bounds: emptyBounds, workArea: emptyBounds, scaleFactor: 1, spaceId: -1 },
}

/** From this many pixels on, the frame rate is halved. */
const largePicture = 1920 * 1200

interface DesktopStreamResult {
  sourceType: 'camera'
  stream: MediaStream
  source: Record<'appIcon' | 'thumbnail', null> & Record<'display_id' | 'id' | 'name', 'desktop'>
}

/** The client library calls this to get its desktop tracks. */
export async function obtainDesktopStream(
  onSuccess: (result: DesktopStreamResult) => void,
  onFailure: (error: unknown) => void,
): Promise<void> {
  try {
    const stream = await captureDesktop(captureDisplay.info)
    // Desktop audio is never shared.
    for (const track of stream.getAudioTracks()) track.enabled = false
    const desktop = 'desktop'
    const source = { appIcon: null, display_id: desktop, id: desktop, name: desktop, thumbnail: null } as const
    onSuccess({ sourceType: 'camera', stream, source })
  } catch (error) {
    onFailure(error)
  }
}

async function captureDesktop(display: OrvelleDisplay): Promise<MediaStream> {
  const { x, y, width, height } = display.bounds
  if (width <= 0 || height <= 0) {
    const text = `Invalid display info ${JSON.stringify(display)}`
    reportMessage(text)
    console.error(text)
    throw new Error(text)
  }
  const frameRate = width * height >= largePicture ? 10 : 20
  const log = (text: string) => console.log(`[orvelle-native-streamer] ${text}`)
  log('getUserMedia() with the following:')
  log(`displayInfo: ${JSON.stringify(display)}`)
  log(`width: ${width}`)
  log(`height: ${height}`)
  log(`suggested FPS: ${frameRate}`)
  try {
    const stream = await getUserMedia({
      audio: true,
      desktop: true,
      frameRate,
      orvelleX: x,
      orvelleY: y,
      orvelleWidth: width,
      orvelleHeight: height,
      width,
      height,
      displayId: display.displayId,
    })
    console.log(`GOT NATIVE STREAM: ${String(stream)}`)
    return stream
  } catch (error) {
    console.error(`[orvelle-native-streamer] gUM failed ${String(error)}`)
    throw error
  }
}
