import type { Emits } from '@orvelle/lib-base/emitter.ts'
import { defineService, eventFunctions } from '../rpc/service-descriptor.ts'

export interface SystemPreferencesService extends Emits<{ 'active-space-changed': [] }> {
  getMediaAccessStatus(
    mediaType: 'microphone' | 'camera' | 'screen',
  ): Promise<'not-determined' | 'granted' | 'denied' | 'restricted' | 'unknown'>
  askForMediaAcess(mediaType: 'microphone' | 'camera'): Promise<boolean>
}

export const systemPreferencesService = defineService<SystemPreferencesService>('system-preferences-service', {
  ...eventFunctions,
  getMediaAccessStatus: 'function',
  askForMediaAcess: 'function',
})
