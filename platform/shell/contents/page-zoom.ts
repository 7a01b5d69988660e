import type { DevToolsSession } from '../engine/dev-tools.ts'

/**
 * Zooms one page, now and after each load. Chromium's own zoom would apply to all windows, show a bubble, and not work
 * in transparent windows.
 */
export async function setPageZoom(session: DevToolsSession, factor: number): Promise<void> {
  const wholeWindow = { width: 0, height: 0 }
  await session.send('Emulation.setDeviceMetricsOverride', {
    ...wholeWindow,
    scale: factor,
    deviceScaleFactor: factor,
    mobile: false,
  })
}
