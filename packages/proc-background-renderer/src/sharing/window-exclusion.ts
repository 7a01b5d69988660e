import type { WindowData } from '@orvelle/lib-ipc/contracts/types/surfaces.ts'
import { PAIR_WINDOW_TITLE, TERMINAL_WINDOW_TITLE } from '@orvelle/lib-ipc/helpers/app-constants.ts'

const keptOwnTitles = ['Orvelle Inspector', 'Orvelle - Tutorial', PAIR_WINDOW_TITLE, TERMINAL_WINDOW_TITLE]

const ignoredTitles = [
  'orvelle-overlay',
  'Orvelle Border Window',
  'OrvelleBeta',
  'OrvelleVideo',
  'OrvelleStreamer',
  'OrvelleDebug',
  'Contextual Menu',
  'contextMenu',
  'Software License Agreement',
  'Cortana',
  'Start',
  'virtual cursor',
].map((title) => title.toLowerCase())

const ignoredExecutables = [
  'PlaybookUX.exe',
  'ShellExperienceHost.exe',
  'Loom.exe',
  '\\Zoom\\bin\\CptHost.exe',
  '\\Zoom\\bin\\Zoom.exe',
]

/** Whether the window can take part in a share, on its own or along with another. Most of our own windows can't. */
export function isKeptWindow(window: WindowData): boolean {
  if (keptOwnTitles.includes(window.title)) return true
  return (!window.orvelle || window.mainShareBox === true) && !isIgnored(window)
}

/** Whether the overlays must know of the window, if only because it covers others. */
export function isPublishedWindow(window: WindowData): boolean {
  return window.visible !== false && !isIgnored(window)
}

/** The overlays of any instance, parts of the system's shell, and the controls of screen recorders. */
function isIgnored({ title, owner }: WindowData): boolean {
  return (
    ignoredTitles.includes(title.toLowerCase()) ||
    title.includes('Jump List') ||
    (title.includes('Search') && owner.includes('SystemApps')) ||
    ignoredExecutables.some((executable) => owner.endsWith(executable))
  )
}
