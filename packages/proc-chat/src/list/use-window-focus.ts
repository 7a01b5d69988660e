import { useScope } from '@orvelle/lib-components/use-scope.ts'
import { type Ref, ref } from 'vue'

/** A hidden window counts as unfocused, even if it reports the focus. */
export function useWindowFocus(): Readonly<Ref<boolean>> {
  const { signal } = useScope()
  const read = () => document.hasFocus() && !document.hidden
  const isFocused = ref(read())
  for (const event of ['focus', 'blur', 'visibilitychange']) {
    addEventListener(event, () => (isFocused.value = read()), { signal })
  }
  return isFocused
}
