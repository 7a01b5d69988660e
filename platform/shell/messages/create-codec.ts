import type { Packr } from 'msgpackr'

export interface Codec {
  encode(value: unknown): Uint8Array<ArrayBuffer>
  decode(bytes: Uint8Array): unknown
}

type MessagePack = Pick<typeof import('msgpackr'), 'addExtension'> & { Packr: typeof Packr }

/**
 * Encodes messages between processes: plain data, maps, sets, dates, byte arrays and errors, with undefined distinct
 * from null. Anything else, such as a function, throws at the sender. This function's source is also injected into the
 * pages, so it must not refer to anything outside itself.
 */
export function createCodec({ Packr, addExtension }: MessagePack): Codec {
  const refuse = (kind: string) => () => {
    throw new TypeError(`A ${kind} can't be sent to another process`)
  }
  const refused: [type: number, kind: string, Class: unknown][] = [
    [1, 'promise', Promise],
    [2, 'weak map', WeakMap],
    [3, 'weak set', WeakSet],
  ]
  for (const [type, kind, Class] of refused) {
    addExtension({ type, Class: Class as () => void, write: refuse(kind), read: (value: unknown) => value })
  }
  const packr = new Packr({
    structuredClone: true,
    useRecords: true,
    maxSharedStructures: 0,
    writeFunction: refuse('function'),
  })
  return {
    encode: (value) => packr.pack(value) as Uint8Array<ArrayBuffer>,
    decode: (bytes) => packr.unpack(bytes),
  }
}
