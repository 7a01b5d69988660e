import { defineService } from '../rpc/service-descriptor.ts'
import { windowHosted } from '../rpc/window-hosted.ts'

/** Display and window data for the inspector. Some results are HTML table rows, as noted. */
export interface InspectorInfos {
  localDesktopData(): Promise<{ id: string; bounds: string; workBounds: string; sharing: string }[]>
  /** The titles are HTML table rows. */
  localWindowTitles(): Promise<{ sharing: boolean; title: string }[]>
  /** HTML table rows by the sharer's endpoint id in the capture conference. */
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
