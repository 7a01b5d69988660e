import { ask, type XDisplay } from '@orvelle/shell/x11/x-display.ts'

/** Sends a request of an extension that the X11 library lacks. The words follow the request's header. */
export function sendRequest(x: XDisplay, extension: X11Extension, request: number, words: readonly number[]): void {
  put(x, extension, request, words)
}

/** The same for a request with a reply, which `parse` gets without its header. */
export function askRequest<Reply>(
  x: XDisplay,
  extension: X11Extension,
  request: number,
  words: readonly number[],
  parse: (reply: Buffer) => Reply,
): Promise<Reply> {
  return ask((answer) => put(x, extension, request, words, [parse, answer]))
}

function put(
  { client }: XDisplay,
  extension: X11Extension,
  request: number,
  words: readonly number[],
  reply?: unknown,
) {
  const header = extension.majorOpcode | (request << 8) | ((words.length + 1) << 16)
  client.seq_num++
  client.pack_stream.put(Buffer.from(Uint32Array.of(header, ...words).buffer))
  if (reply) client.replies[client.seq_num] = reply
  client.pack_stream.submit(Boolean(reply))
}
