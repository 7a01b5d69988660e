// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import type { FileChooserContent, FolderEntry } from '../sheets/sheet-content.ts'
import { showFileChooser } from './file-chooser.ts'

const chooser: FileChooserContent = {
  kind: 'file-chooser',
  title: 'Open File',
  buttonLabel: 'Open',
  folder: '/home/ann',
  home: '/home/ann',
  places: [],
  filters: [],
  choosesFolders: false,
  isMultiple: false,
  showsHidden: false,
}

test('a path that the user begins to type before the folder is read keeps its field and the focus', async () => {
  Element.prototype.scrollIntoView = () => {} // jsdom has none.
  const entries = Promise.withResolvers<FolderEntry[]>()
  showFileChooser(chooser, () => entries.promise, vi.fn())
  document.dispatchEvent(new KeyboardEvent('keydown', { key: 'l', ctrlKey: true }))
  const field = document.querySelector('input')
  entries.resolve([{ name: 'photo.png', isFolder: false, size: 1, modified: 0 }])
  await vi.waitFor(() => expect(document.body.textContent).toContain('photo.png'))
  expect(document.activeElement).toBe(field)
})
