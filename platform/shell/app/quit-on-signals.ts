/**
 * A terminal signals every process of a command, and some forward the signal. Signals this close together count as one.
 */
const sameSignalWindowMs = 500

/** The first signal quits normally. A later one exits without waiting for windows that don't respond. */
export function quitOnSignals(quit: () => void, exit: () => void): void {
  let last = 0
  let act = quit
  for (const signal of ['SIGHUP', 'SIGINT', 'SIGTERM'] as const) {
    process.on(signal, () => {
      if (Date.now() - last > sameSignalWindowMs) act()
      last = Date.now()
      act = exit
    })
  }
}
