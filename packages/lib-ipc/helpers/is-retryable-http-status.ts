/** Whether the same request may succeed later: true for server errors, time-outs and "too many requests". */
export function isRetryableHttpStatus({ ok, status }: Pick<Response, 'ok' | 'status'>): boolean {
  return !ok && ((status >= 500 && status <= 599) || status === 408 || status === 429)
}
