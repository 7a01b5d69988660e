// The smallest application: node start-one-window.ts DATA-FOLDER PAGE QUERY
import { app, BrowserWindow } from '../electron.ts'
import { pagesOrigin, servePages } from '../messages/pages.ts'

const [folder, page, query] = process.argv.slice(2) as [string, string, string]
app.setPath('userData', folder)
servePages((_request, response) => response.writeHead(200, { 'content-type': 'text/html' }).end(page))
await app.whenReady()
await new BrowserWindow().loadURL(pagesOrigin + query)
