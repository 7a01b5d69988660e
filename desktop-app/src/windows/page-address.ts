const origin = 'http://orvelle.localhost'

/** Where the shell serves the page of `packages/proc-NAME`. */
export function pageAddress(name: string, query: Record<string, string>): string {
  return `${origin}/proc-${name}/index.html?${new URLSearchParams(query)}`
}

export function isOwnPage(address: string): boolean {
  return URL.parse(address)?.origin === origin
}
