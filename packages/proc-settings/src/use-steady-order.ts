import { sortBy } from 'es-toolkit'
import { computed, shallowRef } from 'vue'

/**
 * Keeps the order of a sorted list while the pointer is over it, so that a click hits what the user sees there. What is
 * new comes last. `hover` holds the listeners for the list's element.
 */
export function useSteadyOrder<Item extends object>(sorted: () => Item[], keyOf: (item: Item) => string) {
  const keptKeys = shallowRef<string[]>([])
  const items = computed(() => {
    const places = new Map(keptKeys.value.map((key, place) => [key, place]))
    return sortBy(sorted(), [(item) => places.get(keyOf(item)) ?? places.size])
  })
  const release = () => (keptKeys.value = [])
  const hover = {
    onPointerenter: () => (keptKeys.value = items.value.map(keyOf)),
    onPointerleave: release,
    onVnodeUnmounted: release,
  }
  return { items, hover }
}
