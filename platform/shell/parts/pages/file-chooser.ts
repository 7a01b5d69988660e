import type { FileChooserContent, FolderEntry } from '../sheet-content.ts'
import { element } from './element.ts'

const typeAheadMs = 700

/** Draws a file chooser and answers the chosen paths, or null. */
export function showFileChooser(
  chooser: FileChooserContent,
  readFolder: (path: string) => Promise<FolderEntry[]>,
  finish: (paths: string[] | null) => void,
): () => void {
  const title = element('header', {}, chooser.title)
  const places = element('nav', { 'aria-label': 'Places' })
  const trail = element('div', { class: 'trail' })
  const list = element('div', {
    class: 'files',
    role: 'listbox',
    tabindex: '0',
    'aria-label': 'Files',
    'aria-multiselectable': String(chooser.isMultiple),
  })
  const filter = element(
    'select',
    { 'aria-label': 'Kind of file' },
    ...chooser.filters.map(({ name }) => element('option', {}, name)),
  )
  const cancel = element('button', {}, 'Cancel')
  const accept = element('button', { class: 'primary' }, chooser.buttonLabel)

  let folder = chooser.folder
  let entries: FolderEntry[] = []
  let shown: FolderEntry[] = []
  let showsHidden = chooser.showsHidden
  let current = -1
  const selected = new Set<FolderEntry>()
  let typed = { text: '', at: 0 }

  const pathOf = ({ name }: FolderEntry) => `${folder === '/' ? '' : folder}/${name}`
  const canChoose = (entry: FolderEntry) => entry.isFolder === chooser.choosesFolders

  const open = async (path: string) => {
    const from = folder
    folder = path
    try {
      entries = await readFolder(path)
    } catch (error) {
      entries = []
      list.dataset['notice'] = error instanceof Error ? error.message : String(error)
    }
    if (folder !== path) return // Another folder was opened meanwhile.
    selected.clear()
    typed = { text: '', at: 0 }
    drawTrail()
    filterEntries()
    const cameFrom = shown.findIndex((entry) => entry.isFolder && from === pathOf(entry))
    select(cameFrom, {})
  }

  const filterEntries = () => {
    const extensions = chooser.filters[filter.selectedIndex]?.extensions.map((each) => `.${each.toLowerCase()}`) ?? []
    const fits = ({ name, isFolder }: FolderEntry) =>
      (showsHidden || !name.startsWith('.')) &&
      (isFolder ||
        (!chooser.choosesFolders &&
          (!extensions.length || extensions.some((each) => each === '.*' || name.toLowerCase().endsWith(each)))))
    shown = entries.filter(fits)
    selected.clear()
    list.replaceChildren(...shown.map(drawEntry))
    list.classList.toggle('empty', !shown.length)
    current = -1
    update()
  }

  const drawEntry = (entry: FolderEntry, at: number) => {
    const row = element(
      'div',
      { class: entry.isFolder ? 'file folder' : 'file', role: 'option', id: `file-${at}` },
      element('span', { class: 'icon', 'aria-hidden': 'true' }),
      element('span', { class: 'name', title: entry.name }, entry.name),
      element('span', {}, entry.isFolder ? '' : sizeText(entry.size)),
      element('span', {}, new Date(entry.modified).toLocaleDateString(undefined, { dateStyle: 'medium' })),
    )
    row.addEventListener('click', (event) => select(at, event))
    row.addEventListener('dblclick', () => (entry.isFolder ? void open(pathOf(entry)) : finish([pathOf(entry)])))
    return row
  }

  const drawTrail = () => {
    const names = folder.split('/').filter(Boolean)
    const steps = ['/', ...names].map((name, i) => {
      const path = `/${names.slice(0, i).join('/')}`
      const step = element('button', { 'aria-current': path === folder && 'true' }, i ? name : 'Computer')
      step.addEventListener('click', () => void open(path))
      return step
    })
    trail.replaceChildren(...steps)
    steps.at(-1)!.scrollIntoView()
    for (const place of places.children)
      place.setAttribute('aria-current', String(place.getAttribute('title') === folder))
  }

  /** Moves to an entry; Ctrl adds it or takes it away, Shift takes all on the way. */
  const select = (at: number, { ctrlKey = false, shiftKey = false }) => {
    const entry = shown[at]
    if (chooser.isMultiple && shiftKey && current >= 0) {
      for (let i = Math.min(current, at); i <= Math.max(current, at); i++) selected.add(shown[i]!)
    } else if (chooser.isMultiple && ctrlKey && entry) {
      if (!selected.delete(entry)) selected.add(entry)
    } else {
      selected.clear()
      if (entry) selected.add(entry)
    }
    current = at
    update()
  }

  const update = () => {
    for (const [at, row] of [...list.children].entries()) {
      row.setAttribute('aria-selected', String(selected.has(shown[at]!)))
      row.classList.toggle('current', at === current)
    }
    list.children[current]?.scrollIntoView({ block: 'nearest' })
    list.setAttribute('aria-activedescendant', current < 0 ? '' : `file-${current}`)
    accept.disabled = !selected.size && !chooser.choosesFolders
  }

  /** Opens a single chosen folder where files are wanted; otherwise answers what is chosen. */
  const acceptSelection = () => {
    const [first] = selected
    if (first?.isFolder && !chooser.choosesFolders) return void open(pathOf(first))
    const paths = [...selected].filter(canChoose).map(pathOf)
    if (paths.length) finish(paths)
    else if (chooser.choosesFolders) finish([folder])
  }

  const onKey = (event: KeyboardEvent) => {
    const { key, ctrlKey, altKey } = event
    if (key === 'Escape') return finish(null)
    if (ctrlKey && key.toLowerCase() === 'h') {
      showsHidden = !showsHidden
      return filterEntries()
    }
    if (altKey && key === 'ArrowUp') return void open(folder.replace(/\/[^/]*$/, '') || '/')
    if (document.activeElement !== list) return
    const to = { ArrowDown: current + 1, ArrowUp: current - 1, Home: 0, End: shown.length - 1 }[key]
    if (to !== undefined) select(Math.max(0, Math.min(to, shown.length - 1)), { shiftKey: event.shiftKey })
    else if (key === 'Enter') acceptSelection()
    else if (key === 'Backspace') void open(folder.replace(/\/[^/]*$/, '') || '/')
    else if (ctrlKey && key === 'a' && chooser.isMultiple) {
      for (const entry of shown.filter(canChoose)) selected.add(entry)
      update()
    } else if (key.length === 1 && !ctrlKey && !altKey) {
      typed = {
        text: (event.timeStamp - typed.at < typeAheadMs ? typed.text : '') + key.toLowerCase(),
        at: event.timeStamp,
      }
      const found = shown.findIndex(({ name }) => name.toLowerCase().startsWith(typed.text))
      if (found >= 0) select(found, {})
    } else return
    event.preventDefault()
  }

  for (const { name, path } of chooser.places) {
    const place = element('button', { title: path }, name)
    place.addEventListener('click', () => void open(path))
    places.append(place)
  }
  filter.addEventListener('change', filterEntries)
  cancel.addEventListener('click', () => finish(null))
  accept.addEventListener('click', acceptSelection)
  document.addEventListener('keydown', onKey)
  document.body.append(
    element(
      'section',
      { class: 'dialog file-chooser', role: 'dialog', 'aria-label': chooser.title },
      title,
      trail,
      element('div', { class: 'columns' }, places, list),
      element(
        'footer',
        {},
        ...(chooser.filters.length ? [filter] : []),
        element('span', { class: 'gap' }),
        cancel,
        accept,
      ),
    ),
  )
  void open(folder)
  list.focus()
  return () => document.removeEventListener('keydown', onKey)
}

function sizeText(bytes: number): string {
  const units = ['B', 'kB', 'MB', 'GB', 'TB']
  const unit = bytes < 1000 ? 0 : Math.min(Math.floor(Math.log10(bytes) / 3), units.length - 1)
  return `${(bytes / 1000 ** unit).toLocaleString(undefined, { maximumFractionDigits: unit ? 1 : 0 })} ${units[unit]}`
}
