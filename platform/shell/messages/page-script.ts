import { readFileSync } from 'node:fs'
import { pagesOrigin } from '../pages.ts'
import { connectPage } from './connect-page.ts'
import { createCodec } from './create-codec.ts'

const messagePack = readFileSync(new URL('index-no-eval.min.js', import.meta.resolve('msgpackr/index-no-eval')), 'utf8')

/** The script that runs first in every document of a page. */
export function pageScript(secret: string): string {
  return `{
    const library = {}
    ;((exports, module) => { ${messagePack}\n })(library, {})
    ;(${connectPage})((${createCodec})(library), ${JSON.stringify({ secret, origin: pagesOrigin })})
  }`
}
