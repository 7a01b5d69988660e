import type { Accounts } from '../accounts/accounts.ts'
import type { Circle } from '../backend/circle.ts'
import type { Documents } from '../documents/documents.ts'
import type { JsonRecord } from '../http/parse.ts'
import type { Client, Limits } from '../limits/limits.ts'
import type { Outbox } from '../outbox/outbox.ts'
import type { Realtime } from '../realtime/realtime.ts'

/** The dependencies of the cloud functions. */
export interface Cloud {
  accounts: Accounts
  documents: Documents
  realtime: Realtime
  circle: Circle
  outbox: Outbox
  limits: Limits
  /** Where clients reach this server. */
  origin: string
  conference: ConferenceServer
}

/** Where the conference server is, and the key that it trusts. */
interface ConferenceServer {
  address: string
  key: string
}

export interface FunctionCall extends Client {
  /** The signed-in caller, whose address is verified. */
  uid: string
  query: URLSearchParams
  body: JsonRecord
}

/** A returned string is sent unchanged, anything else as JSON. */
export type CloudFunction = (call: FunctionCall, cloud: Cloud) => unknown
