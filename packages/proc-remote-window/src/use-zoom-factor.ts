import { useScope } from '@orvelle/lib-components/use-scope.ts'
import { browserWindowOrvelle } from '@orvelle/lib-ipc/contracts/browser-window-orvelle.ts'
import { ReflexiveWindowClient } from '@orvelle/lib-ipc/contracts/reflexive-window-client.ts'
import { getProcessIdentity } from '@orvelle/lib-ipc/process/process-identity.ts'
import { createProxy } from '@orvelle/lib-ipc/rpc/create-proxy.ts'
import { type Ref, ref } from 'vue'
import { logger } from './logger.ts'

/** The page's zoom, which follows the scale of the display that the window is on. */
export function useZoomFactor(): Readonly<Ref<number>> {
  const zoomFactor = ref(1)
  const read = () =>
    new ReflexiveWindowClient().getZoomFactor().then(
      (factor) => (zoomFactor.value = factor),
      (error: unknown) => logger.warn('Failed to read the zoom factor', { error: String(error) }),
    )
  useScope().on(createProxy(browserWindowOrvelle), `zoom-changed-${getProcessIdentity().windowId!}`, read)
  void read()
  return zoomFactor
}
