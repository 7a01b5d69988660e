import type { Emits } from '@orvelle/lib-base/emitter.ts'
import { defineService, eventFunctions } from '../rpc/service-descriptor.ts'

export type PowermonitorService = Emits<{ resume: []; suspend: []; 'lock-screen': []; 'unlock-screen': [] }>

export const powermonitorService = defineService<PowermonitorService>('powermonitor-service', { ...eventFunctions })
