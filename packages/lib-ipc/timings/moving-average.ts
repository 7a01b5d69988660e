/** An exponentially weighted moving average. */
export class MovingAverage {
  readonly timespan: number
  movingAverage = 0
  variance = 0
  deviation = 0
  previousTime = 0

  constructor(timespanMs: number) {
    if (timespanMs <= 0) throw new Error('must provide a timespan > 0 to the moving average constructor')
    this.timespan = timespanMs
  }

  push(time: number, value: number): void {
    // The clock can be set back between two values.
    const elapsed = Math.max(0, time - this.previousTime)
    const weight = 1 - Math.exp(-elapsed / this.timespan)
    const difference = value - this.movingAverage
    this.movingAverage = weight * value + (1 - weight) * this.movingAverage
    this.variance = (1 - weight) * (this.variance + weight * difference ** 2)
    this.deviation = Math.sqrt(this.variance)
    this.previousTime = time
  }
}
