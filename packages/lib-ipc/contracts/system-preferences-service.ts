import { type Api, call, events, service } from '../rpc/service-descriptor.ts'

export const systemPreferencesService = service('system-preferences-service', {
  ...events<{ 'active-space-changed': [] }>(),
  getMediaAccessStatus:
    call<
      (
        mediaType: 'microphone' | 'camera' | 'screen',
      ) => Promise<'not-determined' | 'granted' | 'denied' | 'restricted' | 'unknown'>
    >(),
  askForMediaAcess: call<(mediaType: 'microphone' | 'camera') => Promise<boolean>>(),
})
export type SystemPreferencesService = Api<typeof systemPreferencesService>
