/**
 * One open capture at most: that of the newest request. Whatever the engine grants to an older request, or after the
 * end, is stopped as soon as it arrives, so that no light of a camera or microphone stays on.
 */
export class Capture {
  #stream: MediaStream | undefined
  #newestRequest = 0
  #hasEnded = false

  /** Gives nothing when a newer request has taken the place of this one. */
  async open(constraints: MediaStreamConstraints): Promise<MediaStream | undefined> {
    const request = ++this.#newestRequest
    this.#stop()
    const stream = await navigator.mediaDevices.getUserMedia(constraints)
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

function stopTracks(stream: MediaStream) {
  for (const track of stream.getTracks()) track.stop()
}
