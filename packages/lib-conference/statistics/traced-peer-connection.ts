import type { Trace } from './trace-webrtc.ts'

const pollIntervalMs = 10_000

/** Returns a subclass that traces its connections' calls and events. */
export function tracedPeerConnection(Base: typeof RTCPeerConnection, trace: Trace): typeof RTCPeerConnection {
  let count = 0
  const ids = new WeakMap<RTCPeerConnection, string>()

  class TracedPeerConnection extends Base {
    readonly #polling: NodeJS.Timeout

    constructor(configuration?: RTCConfiguration, constraints: LibraryConstraints = {}) {
      // The client library passes a second argument, which only says what the connection is for.
      super(configuration)
      const isP2p = constraints.optional?.some(({ rtcStatsSFUP2P }) => rtcStatsSFUP2P)
      const id = `PC_${count++}${isP2p ? '_p2p' : ''}`
      ids.set(this, id)
      trace('create', id, () => describeConfiguration(configuration))
      trace('constraints', id, () => constraints)
      for (const [type, describe] of Object.entries(events)) {
        this.addEventListener(type, (event) => trace(`on${type}`, id, () => describe(event as never, this)))
      }

      const readStatistics = async () => {
        const report = await this.getStats()
        trace('getstats', id, () => Object.fromEntries(report as unknown as Map<string, unknown>))
      }
      const traceStatistics = () => void readStatistics().catch(() => {}) // Rejects once it is closed.
      this.#polling = setInterval(traceStatistics, pollIntervalMs)
      this.addEventListener('connectionstatechange', () => {
        if (['connected', 'failed'].includes(this.connectionState)) traceStatistics()
      })
    }

    override close(): void {
      clearInterval(this.#polling)
      trace('close', ids.get(this)!, () => undefined)
      super.close()
    }
  }

  const methods = Base.prototype as unknown as Record<string, ((...args: unknown[]) => unknown) | undefined>
  const wrap = (name: string, wrapper: (id: string, args: unknown[], call: () => unknown) => unknown) => {
    const method = methods[name]
    if (!method) return
    function traced(this: RTCPeerConnection, ...args: unknown[]) {
      return wrapper(ids.get(this)!, args, () => method!.apply(this, args))
    }
    Object.defineProperty(TracedPeerConnection.prototype, name, { value: traced, writable: true, configurable: true })
  }
  for (const [name, describe] of Object.entries(changes)) {
    wrap(name, (id, args, call) => {
      trace(name, id, () => describe(...(args as [never, ...never[]])))
      return call()
    })
  }
  for (const name of negotiations) {
    wrap(name, async (id, args, call) => {
      trace(name, id, () => args[0])
      try {
        const result = await call()
        trace(`${name}OnSuccess`, id, () => result)
        return result
      } catch (error) {
        trace(`${name}OnFailure`, id, () => String(error))
        throw error
      }
    })
  }
  return TracedPeerConnection
}

interface LibraryConstraints {
  optional?: { rtcStatsSFUP2P?: boolean }[]
}

const negotiations = ['createOffer', 'createAnswer', 'setLocalDescription', 'setRemoteDescription', 'addIceCandidate']

const nameOf = ({ kind, id }: MediaStreamTrack) => `${kind}:${id}`
const namesOf = (streams: readonly MediaStream[], separator: string) =>
  streams.map(({ id }) => `stream:${id}`).join(separator)
const describeStream = (stream: MediaStream) => `${stream.id} ${stream.getTracks().map(nameOf).join()}`

/** How the arguments of each mutating method appear in the trace. */
const changes = {
  createDataChannel: (label: string, options?: RTCDataChannelInit) => [label, options],
  addStream: describeStream,
  removeStream: describeStream,
  addTrack: (track: MediaStreamTrack, ...streams: MediaStream[]) => `${nameOf(track)} ${namesOf(streams, ';') || '-'}`,
  removeTrack: ({ track }: RTCRtpSender) => (track ? nameOf(track) : 'null'),
  addTransceiver: (track: MediaStreamTrack | string, options?: RTCRtpTransceiverInit) =>
    [typeof track === 'string' ? track : nameOf(track), ...(options ? [JSON.stringify(options)] : [])].join(' '),
}

const events = {
  icecandidate: ({ candidate }: RTCPeerConnectionIceEvent) => candidate,
  track: ({ track, streams }: RTCTrackEvent) => `${nameOf(track)} ${namesOf(streams, ',')}`,
  addstream: ({ stream }: { stream: MediaStream }) => describeStream(stream),
  removestream: ({ stream }: { stream: MediaStream }) => describeStream(stream),
  signalingstatechange: (_event: Event, { signalingState }: RTCPeerConnection) => signalingState,
  iceconnectionstatechange: (_event: Event, { iceConnectionState }: RTCPeerConnection) => iceConnectionState,
  icegatheringstatechange: (_event: Event, { iceGatheringState }: RTCPeerConnection) => iceGatheringState,
  connectionstatechange: (_event: Event, { connectionState }: RTCPeerConnection) => connectionState,
  negotiationneeded: () => undefined,
  datachannel: ({ channel }: RTCDataChannelEvent) => [channel.id, channel.label],
}

function describeConfiguration(configuration?: RTCConfiguration): Record<string, unknown> {
  if (!configuration) return { nullConfig: true, browserType: 'webkit' }
  const iceServers = configuration.iceServers?.map(({ credential: _credential, ...server }) => server)
  return { ...configuration, iceServers, browserType: 'webkit' }
}
