import { ORVELLES_FILTER_INPUT_ID } from '@orvelle/lib-components/element-ids.ts'
import { useNavigation } from './stores/navigation.ts'

/** Sends a character that no control has a use for to the search field. */
export function typeToSearch(event: KeyboardEvent): void {
  const { key, target, ctrlKey, altKey, metaKey } = event
  if (ctrlKey || altKey || metaKey || [...key].length !== 1) return
  const isTaken = target instanceof HTMLInputElement || (key === ' ' && target instanceof HTMLButtonElement)
  const field = document.getElementById(ORVELLES_FILTER_INPUT_ID)
  if (isTaken || !field || document.querySelector(':modal')) return
  event.preventDefault()
  useNavigation().searchTerm += key
  field.focus()
}
