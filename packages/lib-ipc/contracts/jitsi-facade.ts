import type { ServiceDescriptor } from '../rpc/service-descriptor.ts'
import { windowHosted } from '../rpc/window-hosted.ts'
import { type JitsiBackend, jitsiBackend } from './jitsi-backend.ts'
import type { ConferenceOpenParams } from './types/conference.ts'
import type { OrvelleDisplay } from './types/displays.ts'

/** Both conferences of a session behind the operations of the capture conference. */
export interface JitsiFacade extends Omit<JitsiBackend, 'open'> {
  open(
    orvelleId: string,
    display: OrvelleDisplay,
    params: ConferenceOpenParams,
    options: { muteMicOnJoin: boolean },
  ): Promise<void>
}

export const jitsiFacade: ServiceDescriptor<JitsiFacade> = { ...jitsiBackend, channel: 'jitsiFacade' }

export const jitsiFacadeClient = windowHosted(jitsiFacade, 'main', { timeoutMs: 30_000 })
