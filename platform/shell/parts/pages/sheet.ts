import type { IpcRenderer } from 'electron'
import type { FolderEntry, SheetContent } from '../sheet-content.ts'
import { showFileChooser } from './file-chooser.ts'
import { showMenu } from './menu.ts'
import { showMessageBox } from './message-box.ts'

const { ipcRenderer } = globalThis as unknown as { ipcRenderer: IpcRenderer }

let stop = () => {}

ipcRenderer.on('sheet-show', (_event, content: SheetContent) => {
  stop()
  document.body.replaceChildren()
  stop = draw(content)
  const card = document.querySelector('.dialog')
  // The window takes the card's size with room for its shadow.
  const { width = 0, height = 0 } = card ? card.getBoundingClientRect() : {}
  ipcRenderer.send('sheet-drawn', { width: Math.ceil(width) + 48, height: Math.ceil(height) + 44 })
})

function draw(content: SheetContent): () => void {
  const finish = (answer: unknown) => {
    stop()
    stop = () => {}
    ipcRenderer.send('sheet-answer', answer)
  }
  if (content.kind === 'menu') return showMenu(content, finish)
  if (content.kind === 'message-box') return showMessageBox(content, finish)
  const readFolder = (path: string): Promise<FolderEntry[]> => ipcRenderer.invoke('sheet-read-folder', path)
  return showFileChooser(content, readFolder, finish)
}
