import type { IpcRenderer, Rectangle } from 'electron'
import type { FolderEntry, SheetContent } from '../sheets/sheet-content.ts'
import { showFileChooser } from './file-chooser.ts'
import { showMenu } from './menu.ts'
import { showMessageBox } from './message-box.ts'

const { ipcRenderer } = globalThis as unknown as { ipcRenderer: IpcRenderer }

let stop = () => {}

// Load the fonts up front, because sizes measured with a fallback font are wrong.
const fonts = Promise.all([400, 500, 600].map((weight) => document.fonts.load(`${weight} 13px 'IBM Plex Sans'`)))

ipcRenderer.on('sheet-show', async (_event, content: SheetContent) => {
  await fonts
  clear()
  document.title = 'title' in content && content.title ? content.title : 'Orvelle'
  stop = draw(content)
})

function draw(content: SheetContent): () => void {
  const finish = (answer: unknown) => {
    clear()
    ipcRenderer.send('sheet-answer', answer)
  }
  if (content.kind === 'menu') return showMenu(content, finish)
  if (content.kind === 'message-box') return showMessageBox(content, finish)
  const readFolder = (path: string): Promise<FolderEntry[]> => ipcRenderer.invoke('sheet-read-folder', path)
  return showFileChooser(content, readFolder, finish)
}

function clear(): void {
  stop()
  stop = () => {}
  document.body.replaceChildren()
}

// Report the drawn rectangles. The main process sizes the window by them and, without a compositor, shapes it.
new MutationObserver(() => {
  const cards = [...document.body.children].map((card): Rectangle => {
    const { x, y, width, height } = card.getBoundingClientRect()
    return { x, y, width: Math.ceil(width), height: Math.ceil(height) }
  })
  if (cards.length) ipcRenderer.send('sheet-drawn', cards)
}).observe(document.body, { childList: true })
