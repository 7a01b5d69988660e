import { readFileSync } from 'node:fs'
import path from 'node:path'
import { buildEnvironment } from '@orvelle/lib-ipc/process/build-environment.ts'
import vue from '@vitejs/plugin-vue'
import { defineConfig, type Plugin } from 'vite'

const packages = path.join(import.meta.dirname, 'packages')

/** Every window process is one page. `scripts/build-pages.ts` names the pages to build. */
export default defineConfig({
  root: packages,
  plugins: [vue(), pageDocument(), fontLicence()],
  define: { __BUILD_ENVIRONMENT__: JSON.stringify(buildEnvironment) },
  build: {
    target: 'chrome130',
    modulePreload: { polyfill: false },
    chunkSizeWarningLimit: 2000, // Pages are loaded from this machine.
  },
})

/** A page's index.html has only its title and script, unless it is a whole document. This adds the rest. */
function pageDocument(): Plugin {
  const wrap = (head: string) =>
    `<!doctype html><html lang="en"><head><meta charset="utf-8" />${head}</head><body><div id="app"></div></body></html>`
  return {
    name: 'page-document',
    transformIndexHtml: { order: 'pre', handler: (html) => (html.startsWith('<!doctype') ? html : wrap(html)) },
  }
}

/** The fonts may only be distributed with their licence. */
function fontLicence(): Plugin {
  const licences = { IBMPlexSans: '@ibm/plex-sans/LICENSE.txt', FiraCode: 'firacode/LICENSE' }
  return {
    name: 'font-licence',
    generateBundle() {
      for (const [font, licence] of Object.entries(licences)) {
        const source = readFileSync(new URL(import.meta.resolve(licence)), 'utf8')
        this.emitFile({ type: 'asset', fileName: `assets/${font}-LICENSE.txt`, source })
      }
    },
  }
}
