import { type Api, call, service } from '../rpc/service-descriptor.ts'
import type { CpuAndMemInfo, MachineState } from './types/machine.ts'

export const appService = service('app-service', {
  getCpuAndMemInfo: call<() => Promise<CpuAndMemInfo>>(),
  getInitialMachineState: call<() => Promise<MachineState>>(),
})
export type AppService = Api<typeof appService>
