const maxRedirects = 5

/** Gets a file over HTTP. Redirects are followed, but never to another scheme, such as from https to http. */
export async function requestFile(address: string, signal?: AbortSignal): Promise<Response> {
  let url = new URL(address)
  for (let redirects = 0; redirects <= maxRedirects; redirects++) {
    const response = await fetch(url, { redirect: 'manual', cache: 'no-store', signal })
    if (response.ok) return response
    const place = response.headers.get('location')
    if (response.status >= 400 || !place) throw new Error(`${url} answered with status ${response.status}`)
    const next = new URL(place, url)
    if (next.protocol !== url.protocol) throw new Error(`${url} leads to another scheme: ${next.protocol}`)
    url = next
  }
  throw new Error(`${address} leads from one address to the next`)
}
