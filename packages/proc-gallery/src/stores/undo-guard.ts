/** How long at least a switch stays off. */
const staysOffMs = 500

/**
 * For one switch: tells whether a press would turn on again what was only just turned off, as the rest of a hasty press
 * does. A press that turns it off always counts.
 */
export function undoGuard(): (isOn: boolean) => boolean {
  let lastPress = -Infinity
  return (isOn) => {
    const now = performance.now()
    const isUndo = !isOn && now - lastPress < staysOffMs
    if (isOn || isUndo) lastPress = now
    return isUndo
  }
}
