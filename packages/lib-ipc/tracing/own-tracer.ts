import { pageChannel } from '../process/page-channel.ts'
import { TraceClient } from './trace-client.ts'
import type { Tracer } from './tracer.ts'

let tracer: Tracer | undefined

/** The main process's service registers itself here. Pages share this module and can't import the service. */
export function setOwnTracer(service: Tracer): void {
  tracer = service
}

/** Returns this process's tracer; undefined in a main process that hasn't started the service. */
export function ownTracer(): Tracer | undefined {
  const page = pageChannel()
  if (page) tracer ??= new TraceClient(page)
  return tracer
}
