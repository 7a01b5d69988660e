import { pageChannel } from '../rpc/page-channel.ts'
import { TraceClient } from './trace-client.ts'
import type { Tracer } from './tracer.ts'

let tracer: Tracer | undefined

/** The main process's service makes itself known here, since pages share this code and have no files. */
export function setOwnTracer(service: Tracer): void {
  tracer = service
}

/** This process's way to write traces; a main process without the service has none. */
export function ownTracer(): Tracer | undefined {
  const page = pageChannel()
  if (page) tracer ??= new TraceClient(page)
  return tracer
}
