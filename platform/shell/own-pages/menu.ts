import type { MenuContent, MenuLine } from '../sheets/sheet-content.ts'
import { element } from './element.ts'
import { placePanel } from './place-panel.ts'
import { TypeAhead } from './type-ahead.ts'

const submenuDelayMs = 150

interface Panel {
  element: HTMLElement
  /** The selectable elements and their menu lines. */
  entries: Map<HTMLElement, MenuLine>
  parent: HTMLElement | null
  typeAhead: TypeAhead
}

/** Draws a menu in a full-size window. Calls `finish` with the chosen command id, or with null. */
export function showMenu({ lines, point, area }: MenuContent, finish: (commandId: number | null) => void): () => void {
  const panels: Panel[] = []
  let submenuTimer = 0

  const openPanel = (panelLines: MenuLine[], parent: HTMLElement | null) => {
    const panel: Panel = {
      element: element('div', { class: 'menu', role: 'menu', tabindex: '-1' }),
      entries: new Map(),
      parent,
      typeAhead: new TypeAhead(),
    }
    const hasMarks = panelLines.some((line) => line.type === 'checkbox' || line.type === 'radio')
    panel.element.classList.toggle('with-marks', hasMarks)
    for (const line of panelLines) panel.element.append(drawLine(line, panel))
    panel.element.style.maxHeight = `${area.height}px`
    document.body.append(panel.element)
    const place = placePanel(anchorOf(parent), panel.element.getBoundingClientRect(), area)
    panel.element.style.translate = `${place.x}px ${place.y}px`
    parent?.setAttribute('aria-expanded', 'true')
    panels.push(panel)
    return panel
  }

  /** A submenu overlaps its parent slightly, and its first entry lines up with the parent entry. */
  const anchorOf = (parent: HTMLElement | null) => {
    if (!parent) return { ...point, width: 0, height: 0 }
    const { x, y, width, height } = parent.getBoundingClientRect()
    return { x: x - 1, y: y - 5, width: width + 2, height }
  }

  const closeAbove = (panel: Panel) => {
    while (panels.at(-1) !== panel) {
      const { element: closing, parent } = panels.pop()!
      closing.remove()
      parent?.setAttribute('aria-expanded', 'false')
    }
  }

  const drawLine = (line: MenuLine, panel: Panel) => {
    if (line.type === 'separator') return element('div', { class: 'separator', role: 'separator' })
    const isMark = line.type === 'checkbox' || line.type === 'radio'
    const entry = element(
      'div',
      {
        class: `entry ${line.type}`,
        role: isMark ? `menuitem${line.type}` : 'menuitem',
        tabindex: '-1',
        'aria-disabled': String(!line.isEnabled),
        ...(isMark && { 'aria-checked': String(line.isChecked) }),
        ...(line.type === 'submenu' && { 'aria-expanded': 'false' }),
      },
      element('span', { class: 'label' }, line.label),
      element('span', { class: 'shortcut' }, line.shortcut),
    )
    panel.entries.set(entry, line)
    entry.addEventListener('pointerenter', () => {
      entry.focus()
      clearTimeout(submenuTimer)
      submenuTimer = window.setTimeout(() => {
        closeAbove(panel)
        if (line.type === 'submenu' && line.isEnabled) openPanel(line.lines, entry)
      }, submenuDelayMs)
    })
    entry.addEventListener('click', () => choose(line, entry, panel))
    return entry
  }

  const choose = (line: MenuLine, entry: HTMLElement, panel: Panel) => {
    clearTimeout(submenuTimer)
    if (!line.isEnabled) return
    if (line.type !== 'submenu') return finish(line.commandId)
    if (entry.getAttribute('aria-expanded') === 'true') return
    closeAbove(panel)
    openPanel(line.lines, entry)
  }

  const onKey = (event: KeyboardEvent) => {
    const { key } = event
    const panel = panels.find(({ element: each }) => each.contains(document.activeElement)) ?? panels.at(-1)!
    const entries = [...panel.entries.keys()]
    const at = entries.indexOf(document.activeElement as HTMLElement)
    const go = (to: number) => {
      closeAbove(panel)
      entries.at(to % entries.length)?.focus()
    }
    const enter = (entry: HTMLElement) => {
      choose(panel.entries.get(entry)!, entry, panel)
      panels[panels.indexOf(panel) + 1]?.entries.keys().next().value?.focus()
    }
    event.preventDefault()
    clearTimeout(submenuTimer)
    if (key === 'ArrowDown') go(at + 1)
    else if (key === 'ArrowUp') go(at < 0 ? -1 : at - 1)
    else if (key === 'Home') go(0)
    else if (key === 'End') go(-1)
    else if (key === 'Escape' && !panel.parent) finish(null)
    else if ((key === 'Escape' || key === 'ArrowLeft') && panel.parent) {
      panel.parent.focus()
      closeAbove(panels[panels.indexOf(panel) - 1]!)
    } else if (key === 'Enter' || (key === ' ' && !panel.typeAhead.isGoingOn(event))) {
      if (entries[at]) enter(entries[at])
    } else if (key === 'ArrowRight') {
      if (entries[at]?.classList.contains('submenu')) enter(entries[at])
    } else if (key.length === 1) {
      const names = entries.map((entry) => panel.entries.get(entry)!.label)
      entries[panel.typeAhead.find(event, names, at)]?.focus()
    }
  }

  const onPress = (event: PointerEvent) => {
    if (!panels.some((panel) => panel.element.contains(event.target as Node))) finish(null)
  }
  const onBlur = () => finish(null)
  // The window gets the focus once the menu is drawn. A blur before that belongs to the last menu.
  const onFocus = () => window.addEventListener('blur', onBlur)

  openPanel(lines, null).element.focus()
  document.addEventListener('keydown', onKey)
  document.addEventListener('pointerdown', onPress)
  window.addEventListener('focus', onFocus)
  return () => {
    clearTimeout(submenuTimer)
    document.removeEventListener('keydown', onKey)
    document.removeEventListener('pointerdown', onPress)
    window.removeEventListener('focus', onFocus)
    window.removeEventListener('blur', onBlur)
  }
}
