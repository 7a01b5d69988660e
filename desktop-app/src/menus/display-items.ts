import { sessionApiClient } from '@orvelle/lib-ipc/contracts/session-api.ts'
import type { OrvelleDisplay } from '@orvelle/lib-ipc/contracts/types/displays.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import { getWebContentsRegistry } from '@orvelle/lib-ipc/rpc/web-contents-registry.ts'
import type { MenuFacts } from './menu-facts.ts'
import { menuItem, type MenuTemplate } from './menu-item.ts'

const logger = rootLogger.namespace('menu')

/** One item for each display; a click moves the application there. */
export function displayItems({ displays, currentDisplay }: MenuFacts): MenuTemplate {
  return displays.map((display, index) => {
    const { width, height } = display.bounds
    const mark = display.displayId === currentDisplay?.displayId ? '(current)' : ''
    return menuItem(`Display ${index + 1} - ${width}x${height} ${mark}`, () => moveTo(display))
  })
}

async function moveTo(targetDisplay: OrvelleDisplay): Promise<void> {
  if (getWebContentsRegistry().get('main') === undefined) {
    const text = 'Unable to change display, no session'
    logger.report(text, new Error(text))
    return
  }
  await sessionApiClient().changeDisplay({
    osChange: false,
    targetDisplay,
    fromPicker: false,
    removedDisplays: [],
    resizedDisplays: [],
  })
}
