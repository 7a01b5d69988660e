import type { XDisplay } from '@orvelle/shell/x11/x-display.ts'

/** Whether KDE's window manager runs, which differs from the others in what it paints and unmaps. */
export async function isKWin(x: XDisplay): Promise<boolean> {
  const [windowManager = 0] = await x.numbers(x.root, '_NET_SUPPORTING_WM_CHECK')
  return String(await x.property(windowManager, '_NET_WM_NAME')) === 'KWin'
}
