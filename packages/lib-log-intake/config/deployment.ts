/** Where the intake service runs. The client has no address built in. */
export interface Deployment {
  defaultSite: string
  stagingSite?: string
  /** A client on this site sends no internal telemetry. */
  governmentSite?: string
  /** This site has an intake host that doesn't follow from its name. */
  secondGovernmentSite?: { site: string; intakeHost: string }
  pciIntakeHost?: string
  /** Precedes a site's labels in the name of its intake host. */
  intakePrefix: string
  documentationSite: string
  /** Only stack frames from these origins go out with the client's own errors. */
  scriptOrigins?: string[]
}

export function isKnownSite(site: string, deployment: Deployment): boolean {
  const { defaultSite, stagingSite, governmentSite, secondGovernmentSite } = deployment
  return [defaultSite, stagingSite, governmentSite, secondGovernmentSite?.site].some(
    (known) => known && site.includes(known),
  )
}
