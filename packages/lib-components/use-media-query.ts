import { readonly, type Ref, ref } from 'vue'
import { useScope } from './use-scope.ts'

/** Whether the window matches the query, for as long as the calling component lives. */
export function useMediaQuery(query: string): Readonly<Ref<boolean>> {
  const list = matchMedia(query)
  const matches = ref(list.matches)
  list.addEventListener('change', () => (matches.value = list.matches), { signal: useScope().signal })
  return readonly(matches)
}
