import { readFileSync } from 'node:fs'
import type { Exchange } from '../http/exchange.ts'

const fontFolder = '@ibm/plex-sans/fonts/complete/woff2'
const files: Record<string, { type: string; file: string }> = {
  'page.css': { type: 'text/css', file: './page.css' },
  'tokens.css': { type: 'text/css', file: '@orvelle/lib-design/tokens.css' },
  'regular.woff2': { type: 'font/woff2', file: `${fontFolder}/IBMPlexSans-Regular.woff2` },
  'text.woff2': { type: 'font/woff2', file: `${fontFolder}/IBMPlexSans-Text.woff2` },
  'semi-bold.woff2': { type: 'font/woff2', file: `${fontFolder}/IBMPlexSans-SemiBold.woff2` },
}

/** Serves the style sheet and fonts of the server's own pages. Returns false for any other request. */
export function answerAsset({ response, url }: Exchange): boolean {
  const name = /^\/assets\/(.+)$/.exec(url.pathname)?.[1] ?? ''
  if (!Object.hasOwn(files, name)) return false
  const { type, file } = files[name]!
  const headers = { 'Content-Type': type, 'Cache-Control': 'max-age=3600' }
  response.writeHead(200, headers).end(readFileSync(new URL(import.meta.resolve(file))))
  return true
}
