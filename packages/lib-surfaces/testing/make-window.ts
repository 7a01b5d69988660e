import { SurfaceType, type WindowData, WindowSubrole } from '@orvelle/lib-ipc/contracts/types/surfaces.ts'

/** An ordinary visible window for tests. Its order and process follow from its id unless given. */
export function makeWindow(id: number, fields: Partial<WindowData> = {}): WindowData {
  return {
    id,
    x: 0,
    y: 0,
    w: 400,
    h: 300,
    spaceId: 1,
    fullscreen: false,
    order: id,
    owner: '/usr/bin/editor',
    title: `Window ${id}`,
    missionControl: false,
    menuBars: 0,
    orvelle: false,
    subrole: WindowSubrole.STANDARD_WINDOW,
    nativeSubrole: '',
    mainWindow: true,
    pid: 1000 + id,
    visible: true,
    surfaceType: SurfaceType.WINDOW,
    canonicalId: `device:window:${id}`,
    ...fields,
  }
}
