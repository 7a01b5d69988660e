import { describe } from '../rpc/service-descriptor.ts'
import type { CpuAndMemInfo } from './types/cpu-and-mem-info.ts'
import type { MachineState } from './types/machine-state.ts'

export interface AppService {
  getCpuAndMemInfo(): Promise<CpuAndMemInfo>
  getInitialMachineState(): Promise<MachineState>
}

export const appService = describe<AppService>('app-service', {
  getCpuAndMemInfo: 'function',
  getInitialMachineState: 'function',
})
