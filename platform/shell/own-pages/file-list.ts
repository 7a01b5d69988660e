import type { FolderEntry } from '../sheets/sheet-content.ts'
import { element } from './element.ts'
import { TypeAhead } from './type-ahead.ts'

interface FileListOptions {
  isMultiple: boolean
  /** Whether an entry can be chosen. Other entries can only be opened. */
  canChoose: (entry: FolderEntry) => boolean
  onSelect: () => void
  /** Called on a double click or Enter. */
  onOpen: () => void
}

/** A folder's entries, of which some can be selected with the mouse or the keyboard. */
export class FileList {
  readonly element: HTMLElement
  readonly selected = new Set<FolderEntry>()
  readonly #options: FileListOptions
  #typeAhead = new TypeAhead()
  #entries: FolderEntry[] = []
  #current = -1

  constructor(options: FileListOptions) {
    this.#options = options
    this.element = element('div', {
      class: 'files',
      role: 'listbox',
      tabindex: '0',
      'aria-label': 'Files',
      'aria-multiselectable': String(options.isMultiple),
    })
    this.element.addEventListener('keydown', (event) => {
      if (this.#take(event)) event.preventDefault()
    })
  }

  /** Shows the entries and selects the one named `marked`. An empty list shows the notice. */
  show(entries: FolderEntry[], marked: string | undefined, notice: string): void {
    this.#entries = entries
    this.#typeAhead = new TypeAhead()
    this.element.replaceChildren(...entries.map((entry, at) => this.#draw(entry, at)))
    if (!entries.length) this.element.append(element('p', {}, notice))
    this.#select(entries.findIndex(({ name }) => name === marked))
  }

  #draw(entry: FolderEntry, at: number): HTMLElement {
    const row = element(
      'div',
      { class: entry.isFolder ? 'file folder' : 'file', role: 'option', id: `file-${at}` },
      element('span', { class: 'icon', 'aria-hidden': 'true' }),
      element('span', { class: 'name', title: entry.name }, entry.name),
      element('span', { class: 'size' }, entry.isFolder ? '' : sizeText(entry.size)),
      element('span', {}, new Date(entry.modified).toLocaleDateString(undefined, { dateStyle: 'medium' })),
    )
    row.addEventListener('click', (event) => this.#select(at, event))
    row.addEventListener('dblclick', this.#options.onOpen)
    return row
  }

  /** Selects an entry. Ctrl toggles it, and Shift selects the range up to it. */
  #select(at: number, { ctrlKey = false, shiftKey = false } = {}): void {
    const { selected } = this
    const entry = this.#entries[at]
    if (this.#options.isMultiple && shiftKey && this.#current >= 0) {
      const [first, last] = [this.#current, at].sort((a, b) => a - b)
      for (const each of this.#entries.slice(first, last! + 1)) selected.add(each)
    } else if (this.#options.isMultiple && ctrlKey && entry) {
      if (!selected.delete(entry)) selected.add(entry)
    } else {
      selected.clear()
      if (entry) selected.add(entry)
    }
    this.#current = at
    this.#mark()
  }

  #mark(): void {
    for (const [at, entry] of this.#entries.entries()) {
      const row = this.element.children[at]!
      row.setAttribute('aria-selected', String(this.selected.has(entry)))
      row.classList.toggle('current', at === this.#current)
    }
    this.element.querySelector('.current')?.scrollIntoView({ block: 'nearest' })
    this.element.setAttribute('aria-activedescendant', `file-${this.#current}`)
    this.#options.onSelect()
  }

  /** Returns whether the key was handled. */
  #take(event: KeyboardEvent): boolean {
    const { key, ctrlKey, altKey } = event
    const last = this.#entries.length - 1
    const to = { ArrowDown: this.#current + 1, ArrowUp: this.#current - 1, Home: 0, End: last }[key]
    if (key === 'Enter') this.#options.onOpen()
    else if (altKey || last < 0) return false
    else if (to !== undefined) this.#select(Math.max(0, Math.min(to, last)), event)
    else if (ctrlKey && key === 'a' && this.#options.isMultiple) {
      for (const entry of this.#entries.filter(this.#options.canChoose)) this.selected.add(entry)
      this.#mark()
    } else if (key.length === 1 && !ctrlKey) {
      const names = this.#entries.map(({ name }) => name)
      const found = this.#typeAhead.find(event, names, this.#current)
      if (found >= 0) this.#select(found)
    } else return false
    return true
  }
}

function sizeText(bytes: number): string {
  const units = ['B', 'kB', 'MB', 'GB', 'TB']
  const unit = bytes < 1000 ? 0 : Math.min(Math.floor(Math.log10(bytes) / 3), units.length - 1)
  return `${(bytes / 1000 ** unit).toLocaleString(undefined, { maximumFractionDigits: unit ? 1 : 0 })} ${units[unit]}`
}
