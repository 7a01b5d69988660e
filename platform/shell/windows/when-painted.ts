import type { XDisplay } from '../x11/x-display.ts'

/** A program that takes longer is shown as far as it has got. */
const longestWaitMs = 2000
const largest = 0x7fff

/**
 * Calls back once the program of a newly mapped window has painted the whole of it. Mapping gives the window an empty
 * picture, and a busy Chromium repaints what moves, such as a spinner, up to two seconds before the rest.
 */
export function whenPainted(x: XDisplay, window: number, callback: () => void): void {
  const { client, extensions } = x
  const { damage } = extensions
  const changes = client.AllocID()
  let isAsked = false
  const end = () => {
    clearTimeout(timer)
    endWatch()
    damage.Destroy(changes)
    callback()
  }
  // The first report is about the whole window as it was. The program may have painted it by then, so it is asked again.
  const ask = () => {
    isAsked = true
    damage.Subtract(changes, 0, 0)
    const expose = { name: 'Expose', wid: window, x: 0, y: 0, width: largest, height: largest, count: 0 }
    client.SendEvent(window, 0, client.eventMask.Exposure!, expose)
  }
  const timer = setTimeout(end, longestWaitMs).unref()
  const endWatch = x.watch(changes, 0, ({ area, geometry }) => {
    if (!isAsked) ask()
    else if (area.w >= geometry.w && area.h >= geometry.h) end()
  })
  damage.Create(changes, window, damage.ReportLevel.BoundingBox)
}
