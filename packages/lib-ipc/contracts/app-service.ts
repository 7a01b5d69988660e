import { defineService } from '../rpc/service-descriptor.ts'
import type { CpuAndMemInfo, MachineState } from './types/machine.ts'

export interface AppService {
  getCpuAndMemInfo(): Promise<CpuAndMemInfo>
  getInitialMachineState(): Promise<MachineState>
}

export const appService = defineService<AppService>('app-service', {
  getCpuAndMemInfo: 'function',
  getInitialMachineState: 'function',
})
