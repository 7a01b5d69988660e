import { readFile } from 'node:fs/promises'
import type { RequestListener, ServerResponse } from 'node:http'
import { stripTypeScriptTypes } from 'node:module'
import path from 'node:path'
import { fileURLToPath } from 'node:url'
import { serveFile } from './pages.ts'

const pages = path.join(import.meta.dirname, '../own-pages')
const plexSans = path.dirname(fileURLToPath(import.meta.resolve('@ibm/plex-sans/package.json')))

/** Serves the shell's own windows under /shell/: their page, its scripts with types stripped, and the font. */
export const answerFromShell: RequestListener = (request, response) => {
  const address = request.url!.slice('/shell'.length)
  if (address.startsWith('/fonts/')) {
    void serveFile(path.join(plexSans, 'fonts/complete/woff2'), address.slice('/fonts'.length), response)
  } else if (address.endsWith('.ts')) {
    void answerScript(path.basename(address), response)
  } else {
    void serveFile(pages, address, response)
  }
}

async function answerScript(name: string, response: ServerResponse): Promise<void> {
  const source = await readFile(path.join(pages, name), 'utf8').catch(() => undefined)
  if (source === undefined) response.writeHead(404).end()
  else response.writeHead(200, { 'content-type': 'text/javascript; charset=utf-8' }).end(stripTypeScriptTypes(source))
}
