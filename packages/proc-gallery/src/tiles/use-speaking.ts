import { useScope } from '@orvelle/lib-components/use-scope.ts'
import type { SessionUser } from '@orvelle/lib-ipc/contracts/types/session.ts'
import { type Ref, ref } from 'vue'

const pollIntervalMs = 300
const holdMs = 2000

/** Whether a member speaks. It holds through short pauses, so that the green frame doesn't flicker between words. */
export function useSpeaking(user: () => Pick<SessionUser, 'micEnabled' | 'volumeLevel'>): Readonly<Ref<boolean>> {
  const scope = useScope()
  const isSpeaking = ref(false)
  let cancelEndCheck: (() => void) | undefined

  function poll() {
    if (!user().micEnabled) isSpeaking.value = false
    else if (user().volumeLevel > 0) {
      isSpeaking.value = true
      scheduleEndCheck()
    }
  }

  function scheduleEndCheck() {
    cancelEndCheck?.()
    cancelEndCheck = scope.after(holdMs, () => {
      if (user().volumeLevel > 0) scheduleEndCheck()
      else isSpeaking.value = false
    })
  }

  poll()
  scope.every(pollIntervalMs, poll)
  return isSpeaking
}
