import { DelegatingEventEmitter, type EventsOf } from '@orvelle/lib-base/emitter.ts'
import type { SystemPreferencesService as Contract } from '@orvelle/lib-ipc/contracts/system-preferences-service.ts'
import type { Hosted } from '@orvelle/lib-ipc/rpc/register-proxy.ts'
import { installation } from '@orvelle/lib-ipc/settings/installation.ts'
import { systemPreferences } from '@orvelle/shell/electron.ts'

type AccessStatus = ReturnType<typeof systemPreferences.getMediaAccessStatus>

/** Whether the system lets the application use the microphone, the camera and the screen. */
export class SystemPreferencesService extends DelegatingEventEmitter<EventsOf<Contract>> implements Hosted<Contract> {
  getMediaAccessStatus(mediaType: 'microphone' | 'camera' | 'screen'): AccessStatus {
    const { mediaAccessStatus } = installation().settings
    return (mediaAccessStatus || systemPreferences.getMediaAccessStatus(mediaType)) as AccessStatus
  }

  readonly askForMediaAcess = (mediaType: 'microphone' | 'camera') => systemPreferences.askForMediaAccess(mediaType)
}
