import { type Api, call, service } from '../rpc/service-descriptor.ts'
import { windowHosted } from '../rpc/window-hosted.ts'

/** Display and window data for the inspector. Some results are HTML table rows, as noted. */
export const inspectorInfos = service('inspector-infos', {
  localDesktopData: call<() => Promise<{ id: string; bounds: string; workBounds: string; sharing: string }[]>>(),
  /** The titles are HTML table rows. */
  localWindowTitles: call<() => Promise<{ sharing: boolean; title: string }[]>>(),
  /** HTML table rows by the sharer's endpoint id in the capture conference. */
  remoteWindowData: call<() => Promise<Record<string, { windows: string[] }>>>(),
  openInspector: call<() => Promise<void>>(),
})
export type InspectorInfos = Api<typeof inspectorInfos>

export const inspectorInfosClient = windowHosted(inspectorInfos, 'main')
