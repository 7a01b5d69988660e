import type { Packr } from 'msgpackr'

export interface Codec {
  encode(value: unknown): Uint8Array<ArrayBuffer>
  decode(bytes: Uint8Array): unknown
}

type MessagePack = Pick<typeof import('msgpackr'), 'addExtension'> & { Packr: typeof Packr }

/**
 * What processes send to each other: plain data with maps, sets, dates, byte arrays and errors, absent apart from null.
 * Anything else, such as a function, fails at the sender. This function also runs in the pages, from its own text: it
 * uses nothing but its argument.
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
