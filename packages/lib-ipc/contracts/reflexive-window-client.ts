import { pageChannel } from '../process/page-channel.ts'
import type { ReflexiveReply, ReflexiveWindow, SizeAnimation } from './reflexive-window.ts'
import type { Bounds } from './types/geometry.ts'
import type { WindowSizeConstraints } from './types/windows.ts'

/** Lets a page control its own window without knowing the window's id. */
export class ReflexiveWindowClient {
  readonly getMyWebContentsId = () => request('getMyWebContentsId')
  readonly getMyBrowserWindowId = () => request('getMyBrowserWindowId')
  readonly minimize = () => request('minimize')
  readonly fadeOut = () => request('fadeOut')
  readonly fadeIn = () => request('fadeIn')
  readonly moveTop = (steal: boolean) => request('moveTop', steal)
  readonly getZoomFactor = () => request('getZoomFactor')
  readonly getBounds = () => request('getBounds')
  readonly setMaxWidth = (width: number) => request('setMaxWidth', width)
  readonly setSizeAnimated = (animation: SizeAnimation) => request('setSizeAnimated', animation)
  readonly showInactive = () => request('showInactive')
  readonly hide = () => request('hide')
  readonly setBounds = (bounds: Partial<Bounds>, animate = false) => request('setBounds', { bounds, animate })
  readonly setBoundsConstraints = (constraints: WindowSizeConstraints) => request('setBoundsConstraints', constraints)
  readonly setHasShadow = (hasShadow: boolean) => request('setHasShadow', hasShadow)
  readonly toggleMaximize = () => request('toggleMaximize')
  readonly close = () => request('close')
  readonly getMyDisplayBounds = () => request('getMyDisplayBounds')
}

async function request<Name extends keyof ReflexiveWindow>(
  operation: Name,
  ...payload: Parameters<ReflexiveWindow[Name]>
): Promise<ReturnType<ReflexiveWindow[Name]>> {
  const page = pageChannel()
  if (!page) throw new Error('Only a page has a window of its own')
  const reply: ReflexiveReply = await page.invoke(`reflexive-${operation}`, ...payload)
  if (reply.result === 'failure') throw new Error(reply.error)
  return reply.data as ReturnType<ReflexiveWindow[Name]>
}
