/** A terminal sends a signal to every process of a command, and some pass it on: those that come together are one. */
const togetherMs = 500

/** Ends the application as its user does; a later signal doesn't wait for windows that no longer answer. */
export function quitOnSignals(quit: () => void, exit: () => void): void {
  let last = 0
  let act = quit
  for (const signal of ['SIGHUP', 'SIGINT', 'SIGTERM'] as const) {
    process.on(signal, () => {
      if (Date.now() - last > togetherMs) act()
      last = Date.now()
      act = exit
    })
  }
}
