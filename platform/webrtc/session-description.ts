const sectionsOf = (sdp: string) => sdp.split(/(?=^m=)/m)

/** A source that left its section behind and returned in another would stand in both, which engines refuse. */
export function withoutAbandonedSources(sdp: string): string {
  return sectionsOf(sdp)
    .map((section) =>
      /^a=inactive/m.test(section) && !/^a=ssrc:/m.test(section) ? section.replace(/^a=msid:.*\r?\n/gm, '') : section,
    )
    .join('')
}

/** Asks the other side for video of at most so many bits per second, unless it already has a limit. */
export function withVideoBitrate(sdp: string, bitsPerSecond: number): string {
  return sectionsOf(sdp)
    .map((section) =>
      section.startsWith('m=video') && !/^b=/m.test(section)
        ? section.replace(/^m=.*\r\n(?:[ic]=.*\r\n)*/, `$&b=AS:${Math.round(bitsPerSecond / 1000)}\r\n`)
        : section,
    )
    .join('')
}
