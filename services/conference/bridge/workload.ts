/** Between two turns the process answers ICE checks and reads what has arrived. */
const turnMs = 10
const toleratedWaitMs = 100
/** What waits longer is dropped. The receivers of a picture go on with the next key frame. */
const longestWaitMs = 500
/** A page of a shared window comes all at once. To drop it would only mean that it must be sent again. */
const longestBurstMs = 500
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
 * Shares out the time of this process among all media that it forwards. When there is too much to do, everybody gets
 * fewer pictures, and neither voices nor ICE checks have to wait.
 */
export class Workload {
  /** How many pictures each member may get. */
  picturesEach = Infinity
  readonly #voices: Packet[] = []
  readonly #pictures: Packet[] = []
  #maxPictures = 0
  #isRunning = false
  #runsSince = 0
  #changedAt = -Infinity
  #busyMs = 0

  add(kind: 'voice' | 'picture', forward: Packet['forward']): void {
    const waiting = kind === 'voice' ? this.#voices : this.#pictures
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
      const packet = this.#voices.shift() ?? this.#pictures.shift()
      if (!packet) break
      const waitedMs = now - packet.arrivedAt
      if (waitedMs > toleratedWaitMs && now > this.#runsSince + longestBurstMs) this.#cut(now)
      if (waitedMs < longestWaitMs) packet.forward(packet.arrivedAt)
      now = performance.now()
    }
    this.#busyMs += now - startedAt
    this.#isRunning = this.#voices.length + this.#pictures.length > 0
    if (this.#isRunning) setImmediate(this.#takeTurn)
  }

  #cut(now: number): void {
    if (now - this.#changedAt < betweenCutsMs) return
    this.#noteChange(now)
    this.#pictures.length = 0 // or the old ones would keep the new ones waiting, and cause another cut
    this.picturesEach = Math.max(1, Math.floor(0.8 * Math.min(this.picturesEach, this.#maxPictures || Infinity)))
    this.#maxPictures = 0
  }

  #noteChange(now: number): void {
    this.#changedAt = now
    this.#busyMs = 0
  }
}
