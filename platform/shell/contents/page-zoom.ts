import type { PageTarget } from '../engine/engine.ts'
import { runtime } from '../engine/runtime.ts'

/**
 * Sets the zoom of one window's page; a new page begins without it. The engine zooms tabs only, so that a transparent
 * window, which has none, zooms by style: there the page's own width stays what it was.
 */
export async function setPageZoom({ session, tab }: PageTarget, factor: number): Promise<void> {
  if (!tab) {
    await session.evaluate(`document.documentElement.style.zoom = ${factor}`)
    return
  }
  const id = await tab
  await runtime().engine.ask(`chrome.tabs.setZoomSettings(${id}, { scope: 'per-tab' })
    .then(() => chrome.tabs.setZoom(${id}, ${factor}))`)
}
