import type { Size } from '@orvelle/lib-ipc/contracts/types/geometry.ts'
import { mapValues, pick, without } from 'es-toolkit'
import { computed, reactive, watch } from 'vue'
import { loadInspectorState, saveInspectorState, storedSections } from './stored-layout.ts'

const sections = [...storedSections, 'localDesktops', 'videoServers'] as const
/** The sections that "Expand" and "Collapse" govern. */
const governed = without(sections, 'ipcContacts', 'remoteConfig')

/** Which sections are open and how large the window is; both are stored at every change. */
export function useLayout() {
  const stored = loadInspectorState()
  const visible = reactive({
    ...mapValues(pick(stored, storedSections), (section) => section.visible),
    localDesktops: false,
    videoServers: false,
  })
  const allHidden = computed(() => governed.every((name) => !visible[name]))

  function toggleAll(): void {
    const isExpanding = allHidden.value
    for (const name of governed) visible[name] = isExpanding
  }

  function save(size?: Size): void {
    const layout = loadInspectorState()
    for (const name of storedSections) layout[name].visible = visible[name]
    if (size) layout.windowSize = { x: size.width, y: size.height }
    saveInspectorState(layout)
  }

  watch(visible, () => save())
  const storedSize = stored.windowSize && { width: stored.windowSize.x, height: stored.windowSize.y }
  return { visible, allHidden, toggleAll, storedSize, save }
}
