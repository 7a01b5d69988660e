import type { eventsOfService } from '@orvelle/lib-base/emitter.ts'

/** How a client reaches one member of a service. */
export const ProxyPropertyType = { Value: 'value', Function: 'function', EventFunction: 'event-function' } as const
export type ProxyPropertyType = (typeof ProxyPropertyType)[keyof typeof ProxyPropertyType]

/** The entries that every service with events spreads into its descriptor. */
export const eventFunctions = {
  on: ProxyPropertyType.EventFunction,
  off: ProxyPropertyType.EventFunction,
  once: ProxyPropertyType.EventFunction,
  removeAllListeners: ProxyPropertyType.EventFunction,
} as const
type EventFunctionName = keyof typeof eventFunctions

declare const typeOfService: unique symbol

/** The names of a service's values and functions, without the event functions. */
export type MemberName<Service> = Exclude<keyof Service, EventFunctionName | typeof eventsOfService>

type KindOf<Member> = [Member] extends [(...args: never[]) => unknown] ? 'function' : 'value'

type Properties<Service> = { readonly [Name in MemberName<Service>]: KindOf<Service[Name]> } & {
  readonly [Name in 'on' extends keyof Service ? EventFunctionName : never]?: 'event-function'
}

/** The contract of one service: host and clients both take their types from it. */
export interface ServiceDescriptor<Service = unknown> {
  readonly [typeOfService]?: Service
  readonly channel: string
  readonly properties: Readonly<Record<string, ProxyPropertyType>>
  /** The window that hosts the service; absent for the main process. Clients read it at every request. */
  targetWebContentsId?: number
  /** Aborted when that window's process has exited; pending calls then reject. */
  hostEnded?: AbortSignal
}

/** Ties a service's interface to its channel; a member that is missing, misspelt or of the wrong kind doesn't compile. */
export function defineService<Service>(channel: string, properties: Properties<Service>): ServiceDescriptor<Service> {
  return { channel, properties: properties as ServiceDescriptor['properties'] }
}
