import { escapeHtml } from '@orvelle/lib-base/text.ts'
import type { OrvelleDisplay } from '@orvelle/lib-ipc/contracts/types/displays.ts'
import type { Bounds } from '@orvelle/lib-ipc/contracts/types/geometry.ts'
import type { WindowData } from '@orvelle/lib-ipc/contracts/types/surfaces.ts'
import type { Surface } from '../viewing/surface.ts'

export type InspectedSurface = Pick<Surface, 'record' | 'isHidden' | 'remoteOrder'>

export function formatLocalWindowRow(window: WindowData): string {
  const { fullscreen, level, order, orvelle, browserUrl } = window
  return cells([...identityOf(window), fullscreen, level, order, ...rolesOf(window), orvelle, browserUrl])
}

export function formatRemoteWindowRow(jid: string, { record, isHidden, remoteOrder }: InspectedSurface): string {
  const { fullscreen, level, order } = record
  return cells([jid, ...identityOf(record), !isHidden, fullscreen, level, order, remoteOrder, ...rolesOf(record)])
}

export function formatDisplayRow({ displayId, bounds, workArea }: OrvelleDisplay) {
  return { id: String(displayId), bounds: formatArea(bounds), workBounds: formatArea(workArea), sharing: 'true' }
}

const formatArea = ({ x, y, width, height }: Bounds) => `(${x},${y}) ${width}x${height}`

const identityOf = ({ id, title, owner, x, y, w, h }: WindowData) => [id, title, owner, `${x}x${y}@${w}x${h}`]

function rolesOf({ subrole, nativeSubrole, mainWindow, missionControl, menuBars }: WindowData) {
  return [subrole, nativeSubrole, mainWindow, missionControl, menuBars]
}

/** Titles come from other programs and other people, so every value is escaped. */
const cells = (values: unknown[]) => `\n${values.map((value) => `<td>${escapeHtml(String(value))}</td>\n`).join('')}`
