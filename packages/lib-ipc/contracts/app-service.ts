import { type Api, call, service } from '../rpc/service-descriptor.ts'
import type { CpuAndMemInfo, MachineState } from './types/machine.ts'

export const appService = service('app-service', {
  getCpuAndMemInfo: call<() => Promise<CpuAndMemInfo>>(),
  getInitialMachineState: call<() => Promise<MachineState>>(),
  /** The machine's own address on the way to the server, or null if that can't be reached directly. */
  addressTo: call<(url: string) => Promise<string | null>>(),
  hasAddress: call<(address: string) => Promise<boolean>>(),
})
export type AppService = Api<typeof appService>
