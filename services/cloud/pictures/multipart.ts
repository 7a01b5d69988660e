import { RequestError } from '../http/request-error.ts'

/** Splits an upload into its two parts: metadata and content. */
export function splitMultipart(body: Buffer, contentType: string): Buffer[] {
  const boundary = /^multipart\/related;.*boundary=([^;]+)/.exec(contentType)?.[1]
  const parts = boundary ? partsBetween(body, Buffer.from(`--${boundary}`)) : []
  if (parts.length === 2) return parts
  throw new RequestError('INVALID_ARGUMENT', 'An upload has two parts: description and content')
}

function partsBetween(body: Buffer, mark: Buffer): Buffer[] {
  const parts: Buffer[] = []
  let start = body.indexOf(mark)
  for (;;) {
    const end = body.indexOf(mark, start + mark.length)
    if (start < 0 || end < 0 || parts.length > 2) return parts
    const headEnd = body.indexOf('\r\n\r\n', start)
    parts.push(body.subarray(headEnd + 4, end - 2)) // a line break stands before each mark
    start = end
  }
}
