import type { ReflexiveReply, ReflexiveWindow } from '@orvelle/lib-ipc/contracts/reflexive-window.ts'
import { BrowserWindow, ipcMain, type WebContents } from '@orvelle/shell/electron.ts'
import type { BrowserWindowOrvelle } from './browser-window-orvelle.ts'

/** A failure that is returned to the page in the reply; any other error rejects the request. */
class ReflexiveFailure extends Error {}

type Page = Pick<WebContents, 'id'>

type Operations = {
  [Name in keyof ReflexiveWindow]: (
    page: Page,
    ...payload: Parameters<ReflexiveWindow[Name]>
  ) => ReturnType<ReflexiveWindow[Name]> | Promise<ReturnType<ReflexiveWindow[Name]>>
}

/** Lets each page act on the window that shows it, and on no other. */
export class ReflexiveWindowHandlers {
  readonly #operations: Operations

  constructor(windows: BrowserWindowOrvelle) {
    const boundsOf = (page: Page, error: (id: number) => string) => {
      const id = windowOf(page)
      const bounds = windows.getBounds(id)
      if (!bounds) throw new ReflexiveFailure(error(id))
      return bounds
    }
    this.#operations = {
      getMyWebContentsId: (page) => page.id,
      getMyBrowserWindowId: (page) => windowOf(page),
      minimize: (page) => windows.minimize(windowOf(page)),
      fadeOut: (page) => windows.fadeOut(windowOf(page)),
      fadeIn: (page) => windows.fadeIn(windowOf(page)),
      moveTop: (page, steal) => windows.moveTop(windowOf(page), steal),
      getZoomFactor: (page) => windows.getZoomFactor(page.id),
      getBounds: (page) => boundsOf(page, (id) => `Could not get bounds for window with bwid ${id}`),
      setMaxWidth: (page, maxWidth) => windows.setBoundsConstraints(windowOf(page), { maxWidth }),
      setSizeAnimated: (page, { newSize, duration, center, accountForZoom, updateMaxSize }) =>
        windows.setSizeAnimated(windowOf(page), newSize, duration, center, accountForZoom, updateMaxSize),
      showInactive: (page) => windows.showInactive(windowOf(page)),
      hide: (page) => windows.hide(windowOf(page)),
      setBounds: (page, { bounds }) => windows.setBounds(windowOf(page), bounds),
      setBoundsConstraints: (page, constraints) => windows.setBoundsConstraints(windowOf(page), constraints),
      setHasShadow: (page, hasShadow) => windows.setHasShadow(windowOf(page), hasShadow),
      toggleMaximize: (page) => windows.toggleMaximize(windowOf(page)),
      close: (page) => windows.close(windowOf(page)),
      getMyDisplayBounds: (page) => windows.getDisplayForWindowBounds(boundsOf(page, () => 'No bounds for bwid')),
    }
  }

  register(): void {
    for (const [name, operation] of Object.entries(this.#operations)) {
      ipcMain.handle(`reflexive-${name}`, ({ sender }, payload) => reply(() => operation(sender, payload as never)))
    }
  }
}

function windowOf(page: Page): number {
  const window = BrowserWindow.fromWebContents(page)
  if (!window) throw new ReflexiveFailure(`No window found for webContents ${page.id}`)
  return window.id
}

async function reply(operation: () => unknown): Promise<ReflexiveReply> {
  try {
    return { result: 'success', data: await operation() }
  } catch (error) {
    if (error instanceof ReflexiveFailure) return { result: 'failure', error: error.message }
    throw error
  }
}
