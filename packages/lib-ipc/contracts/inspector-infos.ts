import { defineService } from '../rpc/service-descriptor.ts'
import { windowHosted } from '../rpc/window-hosted.ts'

/** What the inspector shows of displays and windows, where it says so as table rows of HTML. */
export interface InspectorInfos {
  localDesktopData(): Promise<{ id: string; bounds: string; workBounds: string; sharing: string }[]>
  /** The titles are table rows. */
  localWindowTitles(): Promise<{ sharing: boolean; title: string }[]>
  /** Table rows by the sharer's endpoint id in the capture conference. */
  remoteWindowData(): Promise<Record<string, { windows: string[] }>>
  openInspector(): Promise<void>
}

export const inspectorInfos = defineService<InspectorInfos>('inspector-infos', {
  localDesktopData: 'function',
  localWindowTitles: 'function',
  remoteWindowData: 'function',
  openInspector: 'function',
})

export const inspectorInfosClient = windowHosted(inspectorInfos, 'main')
