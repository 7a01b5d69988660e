/** What the engine allows itself for any picture of a desktop. */
const usualBitrate = 2_500_000

const videoCodec = /^a=rtpmap:(\d+) (?:VP8|VP9|AV1|H264)\/.*\r\n/gm
const audioCodec = /^a=rtpmap:(\d+) opus\/.*\r\n/gm

/**
 * Asks the other side for video of at most so many bits per second, and to begin with all of them: the first picture of
 * a desktop is large.
 */
export function withVideoBitrate(sdp: string, bitsPerSecond = usualBitrate): string {
  const kilobits = Math.round(bitsPerSecond / 1000)
  // Said aloud, the limit also holds for single large pictures, which then trickle in.
  const limit = bitsPerSecond === usualBitrate ? '' : `b=AS:${kilobits}\r\n`
  const video = (section: string) =>
    section
      .replace(/^b=AS:.*\r\n/gm, '')
      .replace(/^m=.*\r\n(?:[ic]=.*\r\n)*/, `$&${limit}`)
      .replace(videoCodec, `$&a=fmtp:$1 x-google-start-bitrate=${kilobits}\r\n`)
  // Each negotiation takes the limit of the whole connection from the audio codec. Without one, the engine probes for
  // only 5 Mbit/s and takes the result for all that the link carries.
  const audio = (section: string) =>
    limit ? section.replace(audioCodec, `$&a=fmtp:$1 x-google-max-bitrate=${kilobits}\r\n`) : section
  return sdp
    .split(/(?=^m=)/m)
    .map((section) => (section.startsWith('m=video') ? video(section) : audio(section)))
    .join('')
}
