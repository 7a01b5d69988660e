/** Electron's `net`, for requests from the main process. */
export const net = {
  fetch: (input: string | Request, init?: RequestInit) => fetch(input, init),
}
