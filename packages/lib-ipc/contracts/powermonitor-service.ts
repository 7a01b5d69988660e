import { describe, type Emits, eventFunctions } from '../rpc/service-descriptor.ts'

export type PowermonitorService = Emits<{ resume: []; suspend: []; 'lock-screen': []; 'unlock-screen': [] }>

export const powermonitorService = describe<PowermonitorService>('powermonitor-service', { ...eventFunctions })
