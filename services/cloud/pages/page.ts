import type { ServerResponse } from 'node:http'
import { html, type Html } from './html.ts'

/** These pages run no scripts, can't be framed and send no referrer to other sites. */
const headers = {
  'Content-Type': 'text/html; charset=utf-8',
  'Content-Security-Policy':
    "default-src 'none'; style-src 'self'; font-src 'self'; form-action 'self' orvelle:; base-uri 'none'; frame-ancestors 'none'",
  'X-Content-Type-Options': 'nosniff',
  'Referrer-Policy': 'same-origin',
  'Cache-Control': 'no-store',
}

/** Responds with one of the server's own pages. */
export function sendPage(response: ServerResponse, title: string, content: Html, status = 200): void {
  const page = html`<!doctype html>
    <html lang="en">
      <head>
        <meta charset="utf-8" />
        <meta name="viewport" content="width=device-width" />
        <title>${title} – Orvelle</title>
        <link rel="stylesheet" href="/assets/page.css" />
      </head>
      <body>
        <main>
          <p class="product">Orvelle</p>
          <h1>${title}</h1>
          ${content}
        </main>
      </body>
    </html>`
  response.writeHead(status, headers).end(page.text)
}
