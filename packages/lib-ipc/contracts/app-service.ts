import { type Api, call, service } from '../rpc/service-descriptor.ts'
import type { CpuAndMemInfo, MachineState } from './types/machine.ts'

/** The addresses of a connection's two ends. */
export interface Ends {
  own: string
  server: string
}

export const appService = service('app-service', {
  getCpuAndMemInfo: call<() => Promise<CpuAndMemInfo>>(),
  getInitialMachineState: call<() => Promise<MachineState>>(),
  /** Connects to the server for a moment, from and to the given addresses if any. Null if it can't be reached directly. */
  endsTo: call<(url: string, ends?: Ends) => Promise<Ends | null>>(),
  /** The machine's address from which its routes lead to that server now, or null if it has lost its end. Sends nothing. */
  routeOf: call<(ends: Ends) => Promise<string | null>>(),
})
export type AppService = Api<typeof appService>
