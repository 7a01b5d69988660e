/** Between two turns the process answers ICE checks and reads what has arrived. */
const turnMs = 10
const toleratedWaitMs = 100
/** What waits longer is dropped. The receivers of a picture go on with the next key frame. */
const longestWaitMs = 500
/** A page of a shared window comes all at once. To drop it would only mean that it must be sent again. */
const longestBurstMs = 500
/** No camera has so many packets waiting. Who sends more holds up nobody else, and that is no reason for a cut. */
const floodPackets = 500
/** A cut needs this long to show. */
const betweenCutsMs = 500
const betweenRaisesMs = 2000
/** Leaves time for one more picture for everybody, and for reading the packets. */
const relaxedShare = 0.6

interface Packet {
  arrivedAt: number
  forward: (arrivedAt: number) => void
}

/**
 * Shares out the time of this process among all media that it forwards. Voices go first, and the senders take turns with
 * all else. When there is too much to do, everybody gets fewer pictures, and neither voices nor ICE checks have to wait.
 */
export class Workload {
  /** How many pictures each member may get. */
  picturesEach = Infinity
  readonly #voices: Packet[] = []
  /** What else waits, by sender. The first sender's turn is next. */
  readonly #others = new Map<object, Packet[]>()
  #maxPictures = 0
  #isRunning = false
  #runsSince = 0
  #changedAt = -Infinity
  #busyMs = 0

  add(kind: 'voice' | 'other', sender: object, forward: Packet['forward']): void {
    const waiting = kind === 'voice' ? this.#voices : (this.#others.get(sender) ?? [])
    if (kind === 'other') this.#others.set(sender, waiting)
    const now = performance.now()
    waiting.push({ arrivedAt: now, forward })
    if (this.#isRunning) return
    this.#isRunning = true
    this.#runsSince = now
    setImmediate(this.#takeTurn)
  }

  /** Takes note of how many pictures a member gets. */
  notePictures(count: number): void {
    this.#maxPictures = Math.max(this.#maxPictures, count)
  }

  /** Allows as many more pictures as there seems to be time for, at most twice as many. Call it now and then. */
  relax(now = performance.now()): void {
    const elapsedMs = now - this.#changedAt
    if (this.picturesEach === Infinity || elapsedMs < betweenRaisesMs) return
    const spareShare = (relaxedShare * elapsedMs) / this.#busyMs - 1
    this.#noteChange(now)
    if (spareShare < 0) return
    const more = Math.max(1, Math.floor(this.picturesEach * Math.min(1, spareShare)))
    this.picturesEach = this.#maxPictures < this.picturesEach ? Infinity : this.picturesEach + more
    this.#maxPictures = 0
  }

  readonly #takeTurn = (): void => {
    const startedAt = performance.now()
    let now = startedAt
    while (now < startedAt + turnMs) {
      const waiting = this.#voices.length > 0 ? this.#voices : this.#nextSender()
      const packet = waiting?.shift()
      if (!waiting || !packet) break
      const waitedMs = now - packet.arrivedAt
      const isLate = waitedMs > toleratedWaitMs && waiting.length < floodPackets
      if (isLate && now > this.#runsSince + longestBurstMs) this.#cut(now)
      if (waitedMs < longestWaitMs) packet.forward(packet.arrivedAt)
      now = performance.now()
    }
    this.#busyMs += now - startedAt
    this.#isRunning = this.#voices.length + this.#others.size > 0
    if (this.#isRunning) setImmediate(this.#takeTurn)
  }

  /** Returns what the sender whose turn it is has waiting. */
  #nextSender(): Packet[] | undefined {
    const [next] = this.#others
    if (!next) return undefined
    const [sender, waiting] = next
    this.#others.delete(sender)
    if (waiting.length > 1) this.#others.set(sender, waiting)
    return waiting
  }

  #cut(now: number): void {
    if (now - this.#changedAt < betweenCutsMs) return
    this.#noteChange(now)
    this.#others.clear() // or the old ones would keep the new ones waiting, and cause another cut
    this.picturesEach = Math.max(1, Math.floor(0.8 * Math.min(this.picturesEach, this.#maxPictures || Infinity)))
    this.#maxPictures = 0
  }

  #noteChange(now: number): void {
    this.#changedAt = now
    this.#busyMs = 0
  }
}
