type Contexts = Record<string, Record<string, unknown>>

/** What the libraries for pages and for the main process have in common. */
export interface ErrorReportClient {
  captureException(error: unknown, hint?: { contexts?: Contexts }): void
  captureMessage(text: string): void
}

let loading: Promise<ErrorReportClient | undefined> | undefined

/** Loads the client once; until it is there reports wait, and in a process that never starts one they go nowhere. */
export function startErrorReports(load: () => Promise<ErrorReportClient>): void {
  loading ??= load().catch((error: unknown) => {
    console.error('Error reporting could not start', error)
    return undefined
  })
}

export function reportException(error: unknown, contexts?: Contexts): void {
  void loading?.then((client) => client?.captureException(error, { contexts }))
}

export function reportMessage(text: string): void {
  void loading?.then((client) => client?.captureMessage(text))
}
