/** May the same request succeed later? True for server errors, time-outs and "too many requests". */
export function isRetryableHttpStatus({ ok, status }: Pick<Response, 'ok' | 'status'>): boolean {
  return !ok && ((status >= 500 && status <= 599) || status === 408 || status === 429)
}
