import { connect } from 'node:net'

/** A D-Bus signal. */
export interface BusSignal {
  path: string
  interface: string
  member: string
  values: unknown[]
}

const headerFields: Record<number, string> = { 1: 'path', 2: 'interface', 3: 'member', 8: 'signature' }
const signalType = 4

/**
 * Listens for signals that match one of the rules on the bus at a Unix socket. A missing bus is not an error, and the
 * socket doesn't keep the process alive.
 */
export function watchBus(socketPath: string, rules: string[], onSignal: (signal: BusSignal) => void): void {
  const socket = connect(socketPath)
  socket.unref()
  let isWelcome = false
  let received = Buffer.alloc(0)
  const userId = Buffer.from(String(process.getuid?.() ?? 0)).toString('hex')
  socket.once('connect', () => socket.write(`\0AUTH EXTERNAL ${userId}\r\n`))
  socket.on('data', (data) => {
    received = Buffer.concat([received, data])
    if (!isWelcome) {
      const end = received.indexOf('\r\n')
      if (end < 0) return
      if (!received.toString('latin1', 0, end).startsWith('OK')) return void socket.destroy()
      isWelcome = true
      received = received.subarray(end + 2)
      socket.write('BEGIN\r\n')
      for (const [i, message] of [call('Hello'), ...rules.map((rule) => call('AddMatch', rule))].entries()) {
        message.writeUInt32LE(i + 1, 8)
        socket.write(message)
      }
    }
    for (let size = messageSize(received); size && received.length >= size; size = messageSize(received)) {
      const signal = parseSignal(received.subarray(0, size))
      received = received.subarray(size)
      if (signal) onSignal(signal)
    }
  })
  socket.on('error', () => {})
}

const align = (at: number, step: number) => Math.ceil(at / step) * step

/** Encodes a call to the bus itself with at most one string argument. The serial number is filled in later. */
function call(member: string, text?: string): Buffer {
  const body = text === undefined ? Buffer.alloc(0) : string(text)
  const fields = [
    field(1, 'o', string('/org/freedesktop/DBus')),
    field(2, 's', string('org.freedesktop.DBus')),
    field(3, 's', string(member)),
    field(6, 's', string('org.freedesktop.DBus')),
    ...(text === undefined ? [] : [field(8, 'g', Buffer.from('\x01s\0'))]),
  ]
  const padded = fields.map((each, i) => (i < fields.length - 1 ? pad(each) : each))
  const header = Buffer.alloc(16)
  header.write('l\x01\0\x01', 'latin1')
  header.writeUInt32LE(body.length, 4)
  header.writeUInt32LE(Buffer.concat(padded).length, 12)
  return Buffer.concat([pad(Buffer.concat([header, ...padded])), body])
}

const pad = (bytes: Buffer) => Buffer.concat([bytes, Buffer.alloc(align(bytes.length, 8) - bytes.length)])
const field = (code: number, type: string, value: Buffer) =>
  Buffer.concat([Buffer.from([code, 1, type.charCodeAt(0), 0]), value])

function string(text: string): Buffer {
  const bytes = Buffer.from(`....${text}\0`)
  bytes.writeUInt32LE(bytes.length - 5)
  return bytes
}

/** Returns the length of the first message, or 0 if its header is incomplete. */
function messageSize(data: Buffer): number {
  if (data.length < 16) return 0
  const reader = new Reader(data)
  return align(16 + reader.uint32(12), 8) + reader.uint32(4)
}

function parseSignal(message: Buffer): BusSignal | undefined {
  if (message[1] !== signalType) return undefined
  const reader = new Reader(message, 12)
  const fields: Record<string, unknown> = {}
  for (const [code, value] of reader.read('a(yv)') as [number, unknown][]) fields[headerFields[code] ?? code] = value
  reader.at = align(reader.at, 8)
  const values = [...types((fields['signature'] as string | undefined) ?? '')].map((type) => reader.read(type))
  return { ...(fields as unknown as Omit<BusSignal, 'values'>), values }
}

/** Splits a signature into its complete types: "sa{sv}as" is "s", "a{sv}" and "as". */
function* types(signature: string): Generator<string> {
  for (let at = 0, start = 0, depth = 0; at < signature.length; at++) {
    if ('({'.includes(signature[at]!)) depth++
    if (')}'.includes(signature[at]!)) depth--
    if (depth || signature[at] === 'a') continue
    yield signature.slice(start, at + 1)
    start = at + 1
  }
}

const sizes: Record<string, number> = { y: 1, g: 1, v: 1, n: 2, q: 2, x: 8, t: 8, d: 8, '(': 8, '{': 8 }

class Reader {
  at: number
  readonly #data: Buffer
  readonly #isLittle: boolean

  constructor(message: Buffer, at = 0) {
    this.#data = message
    this.#isLittle = message[0] === 'l'.charCodeAt(0)
    this.at = at
  }

  uint32(at: number): number {
    return this.#isLittle ? this.#data.readUInt32LE(at) : this.#data.readUInt32BE(at)
  }

  /** Reads one value of a complete type. 64-bit integers and doubles are skipped. */
  read(type: string): unknown {
    const size = sizes[type[0]!] ?? 4
    const start = align(this.at, size)
    this.at = start + ('({v'.includes(type[0]!) ? 0 : size)
    switch (type[0]) {
      case 'y':
        return this.#data[start]
      case 'n':
      case 'q':
        return this.#isLittle ? this.#data.readUInt16LE(start) : this.#data.readUInt16BE(start)
      case 'b':
        return this.uint32(start) === 1
      case 's':
      case 'o':
        return this.#text(this.uint32(start))
      case 'g':
        return this.#text(this.#data[start]!)
      case 'v':
        return this.read(this.read('g') as string)
      case '(':
      case '{':
        return [...types(type.slice(1, -1))].map((part) => this.read(part))
      case 'a': {
        this.at = align(this.at, sizes[type[1]!] ?? 4)
        const end = this.at + this.uint32(start)
        const items = []
        while (this.at < end) items.push(this.read(type.slice(1)))
        return items
      }
      default:
        return size === 4 ? this.uint32(start) : undefined
    }
  }

  #text(length: number): string {
    const text = this.#data.toString('utf8', this.at, this.at + length)
    this.at += length + 1
    return text
  }
}
