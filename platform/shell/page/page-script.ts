import { readFileSync } from 'node:fs'
import { createCodec } from '../messages/create-codec.ts'
import { createLink } from '../messages/create-link.ts'
import { pagesOrigin } from '../pages.ts'
import { askByPause, askByRequest } from './ask-at-once.ts'
import { connectPage } from './connect-page.ts'
import { dragWindow } from './drag-window.ts'
import { drawCaptionButtons, type CaptionButtons } from './draw-caption-buttons.ts'
import { holdClosing } from './hold-closing.ts'
import { refuseWindows } from './refuse-windows.ts'
import { reportTitle } from './report-title.ts'
import { standInStorage } from './stand-in-storage.ts'
import { tameKeys } from './tame-keys.ts'

const messagePack = readFileSync(new URL('index-no-eval.min.js', import.meta.resolve('msgpackr/index-no-eval')), 'utf8')

export interface PageOptions {
  secret: string
  /** Transparent windows lack what a page usually has of the engine. */
  isTransparent: boolean
  /** Whether the shell has to move the window by its page. */
  isDraggable: boolean
  captionButtons: CaptionButtons | undefined
}

/**
 * The script that runs first in every document of a window. Its functions travel as their own text, so they use nothing
 * but their arguments and what a page has.
 */
export function pageScript({ secret, isTransparent, isDraggable, captionButtons }: PageOptions): string {
  const ask = isTransparent ? `(${askByPause})()` : `(${askByRequest})('${secret}')`
  const steps = [
    isTransparent && `(${standInStorage})(ipc)`,
    `(${refuseWindows})()`,
    `(${holdClosing})(ipc)`,
    `(${tameKeys})(ipc)`,
    `(${reportTitle})(ipc)`,
    isDraggable && `(${dragWindow})(ipc)`,
    captionButtons && `(${drawCaptionButtons})(ipc, ${JSON.stringify(captionButtons)})`,
  ]
  return `if (location.origin === '${pagesOrigin}' && self === top) {
    const library = {}
    ;((exports, module) => { ${messagePack}\n })(library, {})
    const ipc = (${connectPage})((${createCodec})(library), ${createLink}, '${secret}', ${ask});
    ${steps.filter(Boolean).join(';\n')}
  }`
}
