import { extensions } from '../focus/offer.ts'
import { senderLimits, videosWithin } from './bandwidth.ts'
import { type Video, chooseVideos } from './choose-videos.ts'
import type { Endpoint } from './endpoint.ts'
import type { MediaLink } from './media-link.ts'
import type { MediaStream } from './media-stream.ts'
import { bitrateLimit, missingPackets, readRtcp, withoutReports } from './rtcp.ts'
import { extensionOf, readRtp } from './rtp.ts'
import { speakerAmong } from './speakers.ts'

const tickMs = 100
const speakerTicks = 3
const secondTicks = 10
/** What a sender hears when no receiver is weak any more. */
const ampleRate = 50_000_000
/** The height that stands for no limit; the members know no other way to say it. */
const fullHeight = 2160

/** Passes the media of one conference on: to each member what it wants of the others, and can take. */
export class Bridge {
  readonly #endpoints = new Map<string, Endpoint>()
  /** The last speakers, the latest first. */
  #speakers: string[] = []
  #limits = new Map<string, number>()
  #timer: NodeJS.Timeout | undefined
  #ticks = 0

  others(endpoint: Endpoint): Endpoint[] {
    return [...this.#endpoints.values()].filter((other) => other !== endpoint)
  }

  add(endpoint: Endpoint): void {
    this.#endpoints.set(endpoint.id, endpoint)
    this.#timer ??= setInterval(() => this.#tick(), tickMs)
    this.update()
  }

  remove(endpoint: Endpoint): void {
    if (this.#endpoints.get(endpoint.id) !== endpoint) return
    this.#endpoints.delete(endpoint.id)
    this.#speakers = this.#speakers.filter((id) => id !== endpoint.id)
    if (this.#endpoints.size > 0) return this.update()
    clearInterval(this.#timer)
    this.#timer = undefined
  }

  find(id: string): Endpoint | undefined {
    return this.#endpoints.get(id)
  }

  /** Begins to take a member's media from its new link. */
  listenTo(endpoint: Endpoint, link: MediaLink) {
    const isCurrent = () => endpoint.link === link
    return {
      onConnected: () => {
        const now = performance.now()
        for (const stream of this.#streamsFor(endpoint)) if (stream.media === 'video') stream.wantPicture(now)
      },
      onRtp: (packet: Buffer, number: number) => {
        if (isCurrent()) this.#forward(endpoint, packet, number)
      },
      onRtcp: (packets: Buffer) => {
        if (isCurrent()) this.#takeFeedback(endpoint, packets)
      },
    }
  }

  /** Decides anew who gets which videos, after a change of members, sources, wishes, speakers or of what a link carries. */
  update(): void {
    const order = [...this.#speakers, ...this.#endpoints.keys()]
    const videos: Video[] = []
    for (const id of new Set(order)) {
      const streams = [...(this.#endpoints.get(id)?.streams.values() ?? [])]
      const sources = new Set(streams.filter(({ media }) => media === 'video').map(({ source }) => source))
      for (const source of sources) videos.push({ source, owner: id })
    }
    for (const endpoint of this.#endpoints.values()) this.#choose(endpoint, videos)
    for (const endpoint of this.#endpoints.values()) this.tellHeight(endpoint)
  }

  #choose(endpoint: Endpoint, videos: Video[]): void {
    const foreign = videos.filter(({ owner }) => owner !== endpoint.id)
    const former = endpoint.videos
    endpoint.videos = chooseVideos(foreign, endpoint.constraints, videosWithin(endpoint.limit))
    const isSame = former.size === endpoint.videos.size && [...former.keys()].every((name) => endpoint.videos.has(name))
    if (isSame) return
    const now = performance.now()
    for (const stream of this.others(endpoint).flatMap((other) => [...other.streams.values()])) {
      if (stream.media !== 'video' || former.has(stream.source) === endpoint.videos.has(stream.source)) continue
      if (former.has(stream.source)) endpoint.numbersOf(stream.ssrc).pause()
      else if (stream.repeated === undefined) stream.wantPicture(now)
    }
    const owners = foreign.filter(({ source }) => endpoint.videos.has(source)).map(({ owner }) => owner)
    endpoint.tell({ colibriClass: 'LastNEndpointsChangeEvent', lastNEndpoints: [...new Set(owners)] })
  }

  /** Nobody needs to send more than the largest picture that somebody wants of it, or any if nobody does. */
  tellHeight(endpoint: Endpoint): void {
    const sources = [...endpoint.streams.values()].filter(({ media }) => media === 'video').map(({ source }) => source)
    if (sources.length === 0 || !endpoint.channel) return
    const heights = this.others(endpoint).flatMap(({ videos }) => sources.map((source) => videos.get(source) ?? 0))
    const idealHeight = Math.min(fullHeight, Math.max(0, ...heights))
    if (idealHeight === endpoint.toldHeight) return
    endpoint.toldHeight = idealHeight
    endpoint.tell({ colibriClass: 'SenderVideoConstraints', videoConstraints: { idealHeight } })
  }

  tellSpeaker(endpoint: Endpoint): void {
    const [dominantSpeakerEndpoint, ...previousSpeakers] = this.#speakers
    if (!dominantSpeakerEndpoint) return
    endpoint.tell({
      colibriClass: 'DominantSpeakerEndpointChangeEvent',
      dominantSpeakerEndpoint,
      previousSpeakers: previousSpeakers.slice(0, 10),
    })
  }

  /** The streams that a member gets now. */
  #streamsFor(endpoint: Endpoint): MediaStream[] {
    return this.others(endpoint)
      .flatMap(({ streams }) => [...streams.values()])
      .filter((stream) => gets(endpoint, stream))
  }

  #forward(sender: Endpoint, packet: Buffer, number: number): void {
    const rtp = readRtp(packet)
    const stream = rtp && sender.streams.get(rtp.ssrc)
    if (!stream) return
    const { ssrc, header, payload } = rtp
    const now = performance.now()
    sender.reception.note(ssrc, number, rtp.timestamp, stream.clockRate, now)
    if (stream.media === 'audio') {
      const level = extensionOf(header, extensions.audioLevel)?.[1]
      if (level !== undefined) sender.noteLevel(127 - (level & 127))
    } else {
      const transport = extensionOf(header, extensions.transportNumber)
      if (transport) sender.reception.noteTransportNumber(transport.readUInt16BE(1), now)
      transport?.fill(0) // it counts the way to the bridge only
    }
    const repeatedNumber = stream.repeated !== undefined && payload.length > 2 ? payload.readUInt16BE(0) : undefined
    for (const receiver of this.#endpoints.values()) {
      if (receiver === sender || !receiver.link?.isConnected || !gets(receiver, stream)) continue
      const newNumber = receiver.numbersOf(ssrc).numberFor(number)
      if (newNumber === undefined) continue
      header.writeUInt16BE(newNumber & 0xffff, 2)
      if (repeatedNumber !== undefined) {
        payload.writeUInt16BE(receiver.numbersOf(stream.repeated!).shortNumberOf(repeatedNumber), 0)
      }
      receiver.link.sendRtp(header, payload, ssrc, newNumber)
      receiver.noteSent(packet.length)
    }
  }

  #takeFeedback(endpoint: Endpoint, packets: Buffer): void {
    const now = performance.now()
    for (const message of readRtcp(packets)) {
      if ('reports' in message) endpoint.noteReports(message.reports)
      if (message.kind === 'sender-report') {
        const stream = endpoint.streams.get(message.ssrc)
        if (!stream) continue
        endpoint.reception.noteSenderReport(stream.ssrc, message.packet, now)
        const report = withoutReports(message.packet)
        for (const other of this.others(endpoint)) if (gets(other, stream)) other.link?.sendRtcp(report)
      } else if (message.kind !== 'receiver-report') {
        const stream = this.#streamsFor(endpoint).find(({ ssrc }) => ssrc === message.ssrc)
        if (message.kind === 'picture-lost') stream?.wantPicture(now)
        else if (stream) {
          const numbers = message.numbers.map((number) => endpoint.numbersOf(stream.ssrc).originalOf(number))
          stream.owner.link?.sendRtcp(missingPackets(stream.ssrc, numbers))
        }
      }
    }
  }

  #tick(): void {
    const now = performance.now()
    this.#ticks++
    for (const { link, reception, streams } of this.#endpoints.values()) {
      const [video] = [...streams.values()].filter(({ media }) => media === 'video')
      const arrivals = video && reception.arrivals(video.ssrc)
      if (arrivals) link?.sendRtcp(arrivals)
      for (const stream of streams.values()) stream.askForPicture(now)
    }
    if (this.#ticks % speakerTicks === 0) this.#updateSpeaker()
    if (this.#ticks % secondTicks === 0) this.#updateLimits(now)
  }

  #updateSpeaker(): void {
    for (const endpoint of this.#endpoints.values()) endpoint.updateLoudness()
    const loudness = new Map([...this.#endpoints].map(([id, endpoint]) => [id, endpoint.loudness]))
    const speaker = speakerAmong(loudness, this.#speakers[0])
    if (speaker === undefined || speaker === this.#speakers[0]) return
    this.#speakers = [speaker, ...this.#speakers.filter((id) => id !== speaker)]
    for (const endpoint of this.#endpoints.values()) this.tellSpeaker(endpoint)
    this.update()
  }

  #updateLimits(now: number): void {
    for (const endpoint of this.#endpoints.values()) {
      const report = endpoint.reception.report(now)
      if (report) endpoint.link?.sendRtcp(report)
      const former = videosWithin(endpoint.limit)
      endpoint.updateLimit()
      if (videosWithin(endpoint.limit) !== former) this.update()
    }
    const ownerOf = new Map<string, string>()
    for (const { id, streams } of this.#endpoints.values())
      for (const { source } of streams.values()) ownerOf.set(source, id)
    const receivers = [...this.#endpoints.values()].map(({ limit, videos }) => ({
      limit,
      owners: [...videos.keys()].map((source) => ownerOf.get(source)!),
    }))
    const limits = senderLimits(receivers)
    for (const id of new Set([...limits.keys(), ...this.#limits.keys()])) {
      const endpoint = this.#endpoints.get(id)
      endpoint?.link?.sendRtcp(bitrateLimit([...endpoint.streams.keys()], limits.get(id) ?? ampleRate))
    }
    this.#limits = limits
  }
}

/** Voices go to everybody. */
const gets = (receiver: Endpoint, stream: MediaStream): boolean =>
  stream.media === 'audio' || receiver.videos.has(stream.source)
