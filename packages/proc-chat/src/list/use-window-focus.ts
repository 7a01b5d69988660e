import { useScope } from '@orvelle/lib-components/use-scope.ts'
import { computed, type Ref, ref } from 'vue'
import { useDesktop } from '../stores/desktop.ts'

/** A hidden window counts as unfocused, because its page may still report the focus. */
export function useWindowFocus(): Readonly<Ref<boolean>> {
  const { signal } = useScope()
  const desktop = useDesktop()
  const hasFocus = ref(document.hasFocus())
  for (const event of ['focus', 'blur']) {
    addEventListener(event, () => (hasFocus.value = document.hasFocus()), { signal })
  }
  return computed(() => hasFocus.value && desktop.isWindowShown)
}
