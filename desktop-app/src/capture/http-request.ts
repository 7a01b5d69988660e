/** Stands in for the browsers' `XMLHttpRequest` in the main process. */
export class HttpRequest extends EventTarget {
  static readonly DONE = 4
  readyState = 0
  status = 0
  responseText = ''
  onreadystatechange: (() => void) | null = null
  readonly #aborted = new AbortController()
  readonly #headers = new Headers()
  #target = { method: '', url: '' }

  open(method: string, url: string): void {
    this.#target = { method, url }
    this.#advance(1)
  }

  setRequestHeader(name: string, value: string): void {
    this.#headers.append(name, value)
  }

  abort(): void {
    this.#aborted.abort()
  }

  send(body?: string): void {
    void this.#send(body)
  }

  /** A request that fails ends with the status 0. */
  async #send(body: string | undefined): Promise<void> {
    const { method, url } = this.#target
    try {
      const response = await fetch(url, { method, body, headers: this.#headers, signal: this.#aborted.signal })
      this.responseText = await response.text()
      this.status = response.status
    } catch {
      this.status = 0
    }
    this.#advance(HttpRequest.DONE)
  }

  #advance(state: number): void {
    this.readyState = state
    this.onreadystatechange?.()
  }
}
