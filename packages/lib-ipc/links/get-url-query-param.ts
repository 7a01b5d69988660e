/** A parameter of this page's own address. */
export const getUrlQueryParam = (name: string): string | undefined =>
  new URLSearchParams(location.search).get(name) ?? undefined
