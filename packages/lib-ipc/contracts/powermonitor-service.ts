import { type Api, events, service } from '../rpc/service-descriptor.ts'

export const powermonitorService = service('powermonitor-service', {
  ...events<{ resume: []; suspend: []; 'lock-screen': []; 'unlock-screen': [] }>(),
})
export type PowermonitorService = Api<typeof powermonitorService>
