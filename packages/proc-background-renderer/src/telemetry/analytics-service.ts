import type { UserProfile } from '@orvelle/lib-ipc/contracts/types/accounts.ts'
import type { SharingAction } from '@orvelle/lib-ipc/contracts/types/sharing.ts'
import { VERSION_LABEL } from '@orvelle/lib-ipc/helpers/app-constants.ts'
import { getOSNameAndVersion } from '@orvelle/lib-ipc/helpers/os-info.ts'
import { reportMessage } from '@orvelle/lib-ipc/logging/error-report-client.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import type { Mixpanel } from 'mixpanel-browser'

type Properties = Record<string, unknown>

const logger = rootLogger.namespace('analytics')

/** Sends usage events to the product-analytics service. Without a token it loads no client and sends nothing. */
export class AnalyticsService {
  readonly #client: Promise<Mixpanel | undefined>

  constructor(token: string) {
    this.#client = token ? loadClient(token) : Promise.resolve(undefined)
  }

  identify({ uid, name, email }: UserProfile): void {
    const domain = email?.split('@')[1] ?? ''
    this.#send((client) => {
      client.set_group('domain', domain, () => client.get_group('domain', domain).set({ name: domain }))
      client.people.set({ $name: name, $email: email ?? '' })
      client.identify(email || uid)
      client.register({ ovVersion: VERSION_LABEL, osVersion: getOSNameAndVersion() })
    })
  }

  alias({ uid, email }: UserProfile): void {
    if (!email) return reportMessage('No email for user profile.')
    this.#send((client) => {
      client.alias(uid)
      client.alias(email, uid)
    })
  }

  signOut(): void {
    this.#send((client) => client.reset())
  }

  uiAction(name: string, properties?: Properties): void {
    this.track(name, { ...properties, 'Screen DPR': devicePixelRatio })
  }

  sharingAction(action: SharingAction): void {
    this.track(action.type, action.type === 'sharing-shared-selected-via-dialog' ? { n: action.n } : undefined)
  }

  viewActivated(): void {
    // Windows announce their views, but no event is recorded for them.
  }

  timeEvent(name: string): void {
    this.#send((client) => client.time_event(name))
  }

  track(name: string, properties?: Properties): void {
    this.#send((client) => client.track(name, properties))
  }

  /** Calls that come while the client loads keep their order. */
  #send(call: (client: Mixpanel) => void): void {
    this.#client
      .then((client) => client && call(client))
      .catch((error: unknown) => logger.warn(`The analytics client failed: ${String(error)}`))
  }
}

async function loadClient(token: string): Promise<Mixpanel | undefined> {
  try {
    const { default: client } = await import('mixpanel-browser')
    client.init(token, { batch_requests: true })
    return client
  } catch (error) {
    logger.report('Failed to load the analytics client', error)
    return undefined
  }
}
