/** What goes with an error: details under a name each, or how it was noticed. */
export type ErrorReportHint =
  { contexts: Record<string, Record<string, unknown>> } | { mechanism: { type: string; handled: boolean } }

/** What the libraries for pages and for the main process have in common. */
export interface ErrorReportClient {
  captureException(error: unknown, hint?: ErrorReportHint): void
  captureMessage(text: string, context?: { tags: Record<string, string> }): void
  setTag(name: string, value: string | undefined): void
  addBreadcrumb(breadcrumb: { message: string }): void
}

let loading: Promise<ErrorReportClient | undefined> | undefined

/** Loads the client once; until it is there reports wait, and in a process that never starts one they go nowhere. */
export function startErrorReports(load: () => Promise<ErrorReportClient>): void {
  loading ??= load().catch((error: unknown) => {
    console.error('Error reporting could not start', error)
    return undefined
  })
}

export function reportException(error: unknown, hint?: ErrorReportHint): void {
  void loading?.then((client) => client?.captureException(error, hint))
}

export function reportMessage(text: string, tags: Record<string, string> = {}): void {
  void loading?.then((client) => client?.captureMessage(text, { tags }))
}

/** Goes with every report from now on; without a value no more. */
export function tagReports(name: string, value: string | undefined): void {
  void loading?.then((client) => client?.setTag(name, value))
}

/** A step that later reports list among those that led to them. */
export function addBreadcrumb(message: string): void {
  void loading?.then((client) => client?.addBreadcrumb({ message }))
}
