/** Sends a request and holds the page until the answer is there. */
export type AskAtOnce = (request: Uint8Array<ArrayBuffer>) => Uint8Array

export function askByRequest(secret: string): AskAtOnce {
  return (request) => {
    const exchange = new XMLHttpRequest()
    exchange.open('POST', '/shell/answer-now', false)
    exchange.setRequestHeader('x-secret', secret)
    // Bytes come as text: a synchronous exchange can't ask for an array buffer.
    exchange.overrideMimeType('text/plain; charset=x-user-defined')
    exchange.send(request)
    return Uint8Array.from(exchange.responseText, (letter) => letter.charCodeAt(0))
  }
}

/**
 * For transparent windows, where the engine refuses synchronous requests: the page halts as at a breakpoint, and the main
 * process reads the question and writes the answer.
 */
export function askByPause(): AskAtOnce {
  return (bytes) => {
    const exchange = { request: Array.from(bytes, (byte) => String.fromCharCode(byte)).join(''), answer: '' }
    // eslint-disable-next-line no-debugger
    debugger
    return Uint8Array.from(exchange.answer, (letter) => letter.charCodeAt(0))
  }
}
