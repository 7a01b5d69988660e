import type { DevToolsSession } from '../engine/dev-tools.ts'

/**
 * Shows a page larger or smaller in the same window, now and after each load. The engine's own zoom would be that of all
 * windows, with a notice for the user, and there is none for transparent windows.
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
