/** A 16-bit sequence number counted on beyond its range: the value nearest to the last one. */
export function extendNumber(number: number, last: number | undefined): number {
  if (last === undefined) return number
  const distance = ((number - last + 0x8000) & 0xffff) - 0x8000
  return Math.max(0, last + distance)
}

/**
 * Numbers a stream for one receiver without gaps for the times when it didn't get the stream: it would take those
 * packets for lost, ask for them, and in the end lose track of the encryption's counter.
 */
export class ContinuousNumbers {
  #offset = 0
  #first = 0
  #last = -1
  #isPaused = true

  pause(): void {
    this.#isPaused = true
  }

  /** The number under which the receiver gets a packet; nothing for one from before it began or went on. */
  numberFor(original: number): number | undefined {
    if (this.#isPaused) {
      // The receiver counts the first number's range as the first one.
      this.#offset = this.#last < 0 ? original - (original & 0xffff) : original - this.#last - 1
      this.#first = original
      this.#isPaused = false
    }
    if (original < this.#first) return undefined
    const number = original - this.#offset
    this.#last = Math.max(this.#last, number)
    return number
  }

  /** The low 16 bits of the original number of a packet that the receiver speaks of. */
  originalOf(number: number): number {
    return (number + this.#offset) & 0xffff
  }

  /** The reverse of `originalOf`. */
  shortNumberOf(original: number): number {
    return (original - this.#offset) & 0xffff
  }
}
