import type { OrvelleDisplay } from '@orvelle/lib-ipc/contracts/types/displays.ts'
import { SurfaceType, type WindowData, WindowSubrole } from '@orvelle/lib-ipc/contracts/types/surfaces.ts'
import { makeCanonicalId } from './canonical-id.ts'
import { toWindowRecord } from './rectangles.ts'

/** A whole display as one window, which is how the viewers learn of it. */
export function displayAsWindowData({ displayId, bounds, scaleFactor }: OrvelleDisplay): WindowData {
  return {
    id: displayId,
    ...toWindowRecord(bounds),
    scaleFactor,
    spaceId: -1,
    fullscreen: false,
    order: 0,
    owner: '',
    title: '',
    level: 0,
    missionControl: false,
    menuBars: 0,
    orvelle: false,
    subrole: WindowSubrole.STANDARD_WINDOW,
    nativeSubrole: '',
    mainWindow: false,
    pid: 0,
    visible: true,
    removed: false,
    surfaceType: SurfaceType.DISPLAY,
    canonicalId: makeCanonicalId({ surfaceType: SurfaceType.DISPLAY, nativeId: displayId }),
  }
}
