/** What the engine allows itself for any picture of a desktop. */
const usualBitrate = 2_500_000

/**
 * Asks the other side for video of at most so many bits per second, and to begin with all of them: the first picture of
 * a desktop is large.
 */
export function withVideoBitrate(sdp: string, bitsPerSecond = usualBitrate): string {
  const kilobits = Math.round(bitsPerSecond / 1000)
  // Said aloud, the limit also holds for single large pictures, which then trickle in.
  const limit = bitsPerSecond === usualBitrate ? '' : `b=AS:${kilobits}\r\n`
  const limited = (section: string) =>
    section
      .replace(/^b=AS:.*\r\n/gm, '')
      .replace(/^m=.*\r\n(?:[ic]=.*\r\n)*/, `$&${limit}`)
      .replace(/^a=rtpmap:(\d+) (?:VP8|VP9|AV1|H264)\/.*\r\n/gm, `$&a=fmtp:$1 x-google-start-bitrate=${kilobits}\r\n`)
  return sdp
    .split(/(?=^m=)/m)
    .map((section) => (section.startsWith('m=video') ? limited(section) : section))
    .join('')
}
