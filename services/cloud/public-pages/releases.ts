import { createReadStream, readFileSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import path from 'node:path'
import { pipeline } from 'node:stream'
import * as v from 'valibot'
import type { Exchange } from '../http/exchange.ts'
import type { Limits } from '../limits/limits.ts'
import { html, type Html } from '../pages/html.ts'

const filePath = /^\/releases\/(\w[\w.-]*)$/
const feedSchema = v.object({ file: v.pipe(v.string(), v.regex(/^\w[\w.-]*$/)) })

type Download = Pick<Exchange, 'response' | 'url' | 'clientAddress'>

/** The installer and the updates of the application, if the operator has put them into the folder "releases". */
export class Releases {
  readonly #folder: string
  readonly #limits: Pick<Limits, 'open'>

  constructor(dataFolder: string, limits: Pick<Limits, 'open'>) {
    this.#limits = limits
    this.#folder = path.join(dataFolder, 'releases')
  }

  /** Serves a file of the folder. Returns false for any other request. */
  async answer({ response, url, clientAddress }: Download): Promise<boolean> {
    const [, name] = filePath.exec(url.pathname) ?? []
    if (!name) return false
    // The client may leave while the file is looked for.
    response.once('close', this.#limits.open('downloads', { address: clientAddress }))
    const file = path.join(this.#folder, name)
    const found = await stat(file).catch(() => undefined)
    if (response.destroyed) return true
    if (!found?.isFile()) return false
    const type = /\.(json|md|txt)$/.test(name) ? 'text/plain; charset=utf-8' : 'application/octet-stream'
    response.writeHead(200, {
      'Content-Type': type,
      'Content-Length': found.size,
      'Cache-Control': 'no-cache',
      'X-Content-Type-Options': 'nosniff',
    })
    pipeline(createReadStream(file), response, () => {}) // A read error aborts the response.
    return true
  }

  /** Tells a new member how to get the application. */
  howToGet(): Html {
    const file = this.#findInstaller()
    if (!file)
      return html`<p>Orvelle runs on Linux. Ask the person who invited you, or whoever runs this server, for it.</p>`
    return html`<p>
        Orvelle runs on Linux and needs Chromium. <a href="/releases/${file}" download>Download the installer</a> and
        run it in a terminal:
      </p>
      <p><code>sh ~/*/${file}</code></p>
      <p class="small">
        If Chromium blocks the file as unverified, open its entry in the list of downloads to keep it.
      </p>`
  }

  #findInstaller(): string | undefined {
    try {
      return v.parse(feedSchema, JSON.parse(readFileSync(path.join(this.#folder, 'stable.json'), 'utf8'))).file
    } catch {
      return undefined // The operator hasn't put one there.
    }
  }
}
