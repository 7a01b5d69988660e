import type { Configuration } from '../config/configuration.ts'
import type { Deployment } from '../config/deployment.ts'
import { absoluteUrl } from '../core/page.ts'
import { sdkVersion } from '../core/runtime.ts'

/** Logs, and the client's internal telemetry. */
export type Track = 'logs' | 'rum'

export interface Attempt {
  api: 'fetch-keepalive' | 'fetch' | 'beacon'
  retry?: { count: number; lastFailureStatus: number } | undefined
}

/** Builds the address of one request. */
export type Endpoint = (attempt: Attempt) => string

type Target = Pick<
  Configuration,
  'site' | 'clientToken' | 'source' | 'proxy' | 'usePciIntake' | 'internalAnalyticsSubdomain'
>

/** The configured endpoint of a track, and the replica's if it takes that track. */
export function endpointsOf(track: Track, configuration: Configuration, deployment: Deployment): Endpoint[] {
  const { replica, site } = configuration
  const own = createEndpoint(track, configuration, deployment)
  if (!replica || (track === 'rum' && site !== deployment.stagingSite)) return [own]
  const target = { ...configuration, site: deployment.defaultSite, clientToken: replica.clientToken }
  return [
    own,
    createEndpoint(track, target, deployment, track === 'rum' ? [`application.id=${replica.applicationId}`] : []),
  ]
}

export const isIntakeRequest = (url: string): boolean =>
  ['tvsource', 'tv-api-key', 'tv-request-id'].every((name) => url.includes(name))

function createEndpoint(track: Track, target: Target, deployment: Deployment, extra: string[] = []): Endpoint {
  const { proxy, source, clientToken, internalAnalyticsSubdomain } = target
  const path = `/api/v2/${track}`
  return ({ api, retry }) => {
    const query = [
      `tvsource=${source}`,
      `tv-api-key=${clientToken}`,
      `tv-evp-origin-version=${encodeURIComponent(sdkVersion)}`,
      'tv-evp-origin=browser',
      `tv-request-id=${crypto.randomUUID()}`,
      ...extra,
    ]
    if (track === 'rum') {
      query.push(`batch_time=${Date.now()}`, `_tv.api=${api}`)
      if (retry) query.push(`_tv.retry_count=${retry.count}`, `_tv.retry_after=${retry.lastFailureStatus}`)
    }
    const parameters = (internalAnalyticsSubdomain ? query.reverse() : query).join('&')
    if (typeof proxy === 'function') return proxy({ path, parameters })
    if (proxy) return `${absoluteUrl(proxy)}?tvforward=${encodeURIComponent(`${path}?${parameters}`)}`
    return `https://${intakeHost(track, target, deployment)}${path}?${parameters}`
  }
}

function intakeHost(track: Track, target: Target, deployment: Deployment): string {
  const { site, usePciIntake, internalAnalyticsSubdomain } = target
  const { defaultSite, pciIntakeHost, secondGovernmentSite, intakePrefix } = deployment
  if (site === defaultSite && track === 'logs' && usePciIntake && pciIntakeHost) return pciIntakeHost
  if (site === defaultSite && internalAnalyticsSubdomain) return `${internalAnalyticsSubdomain}.${site}`
  if (site === secondGovernmentSite?.site) return secondGovernmentSite.intakeHost
  const labels = site.split('.')
  return `${intakePrefix}${labels.slice(0, -1).join('-')}.${labels.at(-1)}`
}
