type CaptureKind = 'audio' | 'video'

/**
 * One open microphone or camera at most: that of the newest request. Whatever the engine grants to an older request, or
 * after the end, is stopped as soon as it arrives, so that no device stays on.
 */
export class Capture {
  readonly #kind: CaptureKind
  #stream: MediaStream | undefined
  #newestRequest = 0
  #hasEnded = false

  constructor(kind: CaptureKind) {
    this.#kind = kind
  }

  /** Gives nothing when a newer request has taken the place of this one. */
  async open(deviceId: string): Promise<MediaStream | undefined> {
    const request = ++this.#newestRequest
    this.#stop()
    const stream = await openDevice(this.#kind, deviceId)
    const isNewest = request === this.#newestRequest
    if (isNewest) this.#stream = stream
    if (!isNewest || this.#hasEnded) stopTracks(stream)
    return isNewest ? stream : undefined
  }

  end(): void {
    this.#hasEnded = true
    this.#stop()
  }

  #stop(): void {
    if (this.#stream) stopTracks(this.#stream)
    this.#stream = undefined
  }
}

/** Opens another device when this one has gone. Asked for a mere preference, the engine opens its default device. */
async function openDevice(kind: CaptureKind, deviceId: string): Promise<MediaStream> {
  try {
    return await navigator.mediaDevices.getUserMedia({ [kind]: { deviceId: { exact: deviceId } } })
  } catch (error) {
    if (!(error instanceof OverconstrainedError)) throw error
    return navigator.mediaDevices.getUserMedia({ [kind]: true })
  }
}

function stopTracks(stream: MediaStream) {
  for (const track of stream.getTracks()) track.stop()
}
