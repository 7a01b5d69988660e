/** Returns a query parameter of this page's URL. */
export const getUrlQueryParam = (name: string): string | undefined =>
  new URLSearchParams(location.search).get(name) ?? undefined
