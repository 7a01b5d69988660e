import type { XDisplay } from '@orvelle/shell/x11/x-display.ts'

const iconic = 3
const allWorkspaces = 0xffffffff

export async function isKWin(x: XDisplay): Promise<boolean> {
  const [windowManager = 0] = await x.numbers(x.root, '_NET_SUPPORTING_WM_CHECK')
  return String(await x.property(windowManager, '_NET_WM_NAME')) === 'KWin'
}

/**
 * Whether the window manager leaves out a window that is still mapped, since it lies on another workspace. GNOME and
 * Cinnamon call such a window iconic. KWin doesn't, so the workspaces are compared; other window managers can show
 * several at a time, one on each monitor.
 */
export async function isOnHiddenWorkspace(x: XDisplay, window: number): Promise<boolean> {
  const [[state], [workspace], [shown], comparesWorkspaces] = await Promise.all([
    x.numbers(window, 'WM_STATE'),
    x.numbers(window, '_NET_WM_DESKTOP'),
    x.numbers(x.root, '_NET_CURRENT_DESKTOP'),
    isKWin(x),
  ])
  return state === iconic || (comparesWorkspaces && ![shown, allWorkspaces, undefined].includes(workspace))
}
