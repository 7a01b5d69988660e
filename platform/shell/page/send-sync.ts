/** Sends a request and blocks the page until the reply arrives. */
export type SendSync = (request: Uint8Array<ArrayBuffer>) => Uint8Array

export function sendSyncByRequest(secret: string): SendSync {
  return (request) => {
    const exchange = new XMLHttpRequest()
    exchange.open('POST', '/shell/answer-now', false)
    exchange.setRequestHeader('x-secret', secret)
    // A synchronous XMLHttpRequest can't return an ArrayBuffer, so the bytes arrive as a string.
    exchange.overrideMimeType('text/plain; charset=x-user-defined')
    exchange.send(request)
    return Uint8Array.from(exchange.responseText, (letter) => letter.charCodeAt(0))
  }
}

/**
 * Chromium refuses synchronous requests in transparent windows. There the page pauses in the debugger while the main
 * process reads the request and writes the reply.
 */
export function sendSyncByPause(): SendSync {
  return (bytes) => {
    const exchange = { request: Array.from(bytes, (byte) => String.fromCharCode(byte)).join(''), answer: '' }
    // eslint-disable-next-line no-debugger
    debugger
    return Uint8Array.from(exchange.answer, (letter) => letter.charCodeAt(0))
  }
}
