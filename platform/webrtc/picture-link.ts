import { canScroll, exactPictureFormat } from '@orvelle/native/pictures/exact-picture.ts'

/**
 * The content of ten packets, with the first byte. For each message the engine sends four packets at once, and more only as
 * the other end confirms those. So larger parts would take twice as long over a long way. Smaller ones cost more work.
 */
const partLength = 11_599
/** The first byte of a part. One of the kind `end` is the last that an end of the channel sends. Older members ignore it. */
const kinds = { more: 0, last: 1, moreAfterAnswer: 2, end: 3 }
/** How a viewer answers a part, and asks for a whole picture in such parts. To older sharers that is a plain 0. */
const [gotPart, askInParts] = ['got part', '+0']
/**
 * The system keeps about 90 packets for a process that is busy, and loses what comes then. The engine repeats the last
 * packets of a picture only after half a second or more. So no more parts than this wait for the viewer's answer.
 */
const unansweredParts = 6
/** On a long way there are more: one for each such time that an answer takes. */
const partIntervalMs = 2
/** The viewer answers one part in so many, because each answer costs both ends about as much work as a part. */
const partsPerAnswer = 3
/** So long the other end may take to hear that we close the connection. The engine repeats a lost packet after a second. */
const farewellLimitMs = 3000
/** Only a viewer who asks for whole pictures again and again makes so many wait. */
const maxWaitingParts = 3000
/** Well above the number in the largest picture that members send. */
const maxParts = 100

/** Of all connections that haven't been closed. */
const links = new Set<PictureLink>()
const linksOfReceived = new WeakMap<MediaStreamTrack, PictureLink>()

/** Called with the time of the picture that the viewer shows, or with 0 when it needs a whole one. */
type ShownListener = (takenAt: number) => void

/**
 * Carries pictures without loss over a direct connection, beside its video. Each end tells which picture of the other it
 * shows. A member whose application doesn't know the channel never does, and is sent none.
 */
export class PictureLink {
  readonly #connection: RTCPeerConnection
  #channel: RTCDataChannel | undefined
  /** Whether both ends still send. The channel's own state isn't asked: that takes as long as sending, and can crash like it. */
  #isOpen = false
  #onQuiet: (() => void) | undefined
  /** What the viewer has told first: `canScroll` unless it can't. */
  #said: number | undefined
  #onShown: ShownListener | undefined
  #onPicture: ((picture: ArrayBuffer) => void) | undefined
  #parts: Uint8Array[] = []
  /** Whether the viewer's application knows that it is to answer parts. */
  #answersParts = false
  #waiting: Uint8Array<ArrayBuffer>[] = []
  /** When the parts were sent that the viewer is to answer, the oldest first. */
  readonly #unanswered: number[] = []
  #quickestAnswerMs: number | undefined

  constructor(connection: RTCPeerConnection) {
    this.#connection = connection
    links.add(this)
  }

  /** The links of the connections over which we send this track now. Only direct ones can be open. */
  static ofSent(track: MediaStreamTrack): PictureLink[] {
    const isSent = ({ sender, direction }: RTCRtpTransceiver) => sender.track === track && direction.startsWith('send')
    return [...links].filter((link) => link.#connection.getTransceivers().some(isSent))
  }

  static ofReceived(track: MediaStreamTrack): PictureLink | undefined {
    return linksOfReceived.get(track)
  }

  get isOpen(): boolean {
    return this.#isOpen
  }

  noteReceived(track: MediaStreamTrack): void {
    linksOfReceived.set(track, this)
  }

  /** Call it before the first offer, which must name the channel. */
  offer(): void {
    if (!this.#channel) this.#use(this.#connection.createDataChannel(exactPictureFormat))
  }

  accept(channel: RTCDataChannel): void {
    if (channel.label === exactPictureFormat) this.#use(channel)
  }

  /** Asks the other end for its pictures, beginning with a whole one, until the returned function is called. */
  watch(onPicture: (picture: ArrayBuffer) => void): () => void {
    this.#onPicture = onPicture
    this.#ask()
    return () => {
      if (this.#onPicture === onPicture) this.#onPicture = undefined
    }
  }

  tellShown(takenAt: number): void {
    this.#tell(String(takenAt))
  }

  /** The listener replaces the former one. It is called at once if the other end has asked for pictures before. */
  listen(onShown: ShownListener): void {
    this.#onShown = onShown
    if (this.#said !== undefined) onShown(this.#said)
  }

  send(picture: Uint8Array): void {
    for (let at = 0; at < picture.length; at += partLength) {
      const isAnswered = this.#answersParts && (at / partLength) % partsPerAnswer === partsPerAnswer - 1
      const content = picture.subarray(at, at + partLength)
      const part = new Uint8Array(1 + content.length)
      part[0] = at + partLength >= picture.length ? kinds.last : isAnswered ? kinds.moreAfterAnswer : kinds.more
      part.set(content, 1)
      this.#waiting.push(part)
    }
    this.#sendParts()
    if (this.#waiting.length > maxWaitingParts) this.#stopSending()
  }

  /**
   * Calls back once neither end sends any more, or the other one doesn't answer. Close the connection only then: the engine
   * closes the channel at the other end on a thread of its own, and crashes a process that is just sending on it.
   */
  end(onQuiet: () => void): void {
    links.delete(this)
    if (!this.#isOpen) return onQuiet()
    this.#onQuiet = onQuiet
    setTimeout(() => this.#noteEnd(), farewellLimitMs)
    this.#stopSending()
  }

  /** For a whole picture. */
  #ask(): void {
    this.tellShown(canScroll)
    this.#tell(askInParts)
  }

  #use(channel: RTCDataChannel): void {
    this.#channel = channel
    channel.binaryType = 'arraybuffer'
    const onOpen = () => {
      this.#isOpen = true
      if (this.#onPicture) this.#ask()
    }
    // The other end's channel may have opened before we hear of it.
    if (channel.readyState === 'open') onOpen()
    else channel.addEventListener('open', onOpen)
    channel.addEventListener('close', () => {
      this.#isOpen = false
      this.#noteEnd()
    })
    channel.addEventListener('message', ({ data }: MessageEvent<string | ArrayBuffer>) => {
      if (typeof data !== 'string') return this.#collect(new Uint8Array(data))
      if (data === gotPart) return this.#noteAnswer()
      if (data === askInParts) this.#answersParts = true
      const said = Number(data)
      this.#said ??= said
      this.#onShown?.(said)
    })
  }

  #tell(message: string | Uint8Array<ArrayBuffer>): void {
    if (!this.#isOpen) return
    try {
      this.#channel!.send(message as string)
    } catch (error) {
      // We hear later than the engine that the channel has closed.
      if ((error as DOMException).name !== 'InvalidStateError') throw error
    }
  }

  #stopSending(): void {
    this.#tell(Uint8Array.of(kinds.end))
    this.#isOpen = false
    this.#waiting = []
  }

  #noteEnd(): void {
    this.#stopSending()
    const onQuiet = this.#onQuiet
    this.#onQuiet = undefined
    onQuiet?.()
  }

  #sendParts(): void {
    const limit = unansweredParts + (this.#quickestAnswerMs ?? 0) / partIntervalMs
    while ((this.#unanswered.length + 1) * partsPerAnswer <= limit) {
      const part = this.#waiting.shift()
      if (!part) return
      if (part[0] === kinds.moreAfterAnswer) this.#unanswered.push(performance.now())
      this.#tell(part)
    }
  }

  #noteAnswer(): void {
    const sentAt = this.#unanswered.shift()
    if (sentAt === undefined) return
    this.#quickestAnswerMs = Math.min(this.#quickestAnswerMs ?? Infinity, performance.now() - sentAt)
    this.#sendParts()
  }

  #collect(part: Uint8Array): void {
    if (part[0] === kinds.end) return this.#noteEnd()
    if (part[0] === kinds.moreAfterAnswer) this.#tell(gotPart)
    this.#parts.push(part.subarray(1))
    if (part[0] !== kinds.last && this.#parts.length < maxParts) return
    const picture = new Uint8Array(Buffer.concat(this.#parts.splice(0)))
    this.#onPicture?.(picture.buffer)
  }
}
