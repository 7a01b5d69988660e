/** Statistics leave the machine, so no entry may reveal a member's IP address or a connection's password. */
export function maskAddresses(name: string, value: unknown): unknown {
  if (!value) return value
  switch (name) {
    case 'addIceCandidate':
    case 'onicecandidate':
      return maskCandidateEntry(copyOf(value))
    case 'setLocalDescription':
    case 'setRemoteDescription':
    case 'createOfferOnSuccess':
    case 'createAnswerOnSuccess':
      return maskDescription(copyOf(value))
    case 'getstats':
      return Object.fromEntries(Object.entries(value).map(([id, report]) => [id, maskReport(report as Report)]))
    default:
      return value
  }
}

type Report = Record<string, unknown>

/** Only a copy is masked, because the connection keeps using the original. */
const copyOf = (value: unknown): Record<string, string> => JSON.parse(JSON.stringify(value))

const maskAddress = (address: string) => (address.includes(':') ? 'x:x:x:x:x:x:x:x' : 'x.x.x.x')

function maskCandidateEntry({ candidate, address, relatedAddress, ...rest }: Record<string, string>) {
  return {
    ...rest,
    ...(candidate === undefined ? {} : { candidate: maskCandidate(candidate) }),
    ...(address && { address: maskAddress(address) }),
    ...(relatedAddress && { relatedAddress: maskAddress(relatedAddress) }),
  }
}

/** Such as `candidate:1 1 udp 2130706431 10.0.0.7 50000 typ srflx raddr 10.0.0.7 rport 50000`. */
function maskCandidate(line: string): string {
  const words = line.split(' ')
  const mask = (index: number) => {
    if (words[index]) words[index] = maskAddress(words[index])
  }
  const isRelay = words[words.indexOf('typ') + 1] === 'relay'
  if (!isRelay && words[2] !== 'ssltcp') mask(4)
  if (words.includes('raddr')) mask(words.indexOf('raddr') + 1)
  return words.join(' ')
}

function maskDescription(description: Record<string, string>) {
  if (!description.sdp) return description
  const lines = description.sdp.trim().split(/\r?\n/).map(maskLine)
  return { ...description, sdp: `${lines.join('\r\n')}\r\n` }
}

function maskLine(line: string): string {
  if (line.startsWith('a=candidate:')) return maskCandidate(line)
  if (line.startsWith('c=')) return 'c=IN IP4 x.x.x.x'
  if (line.startsWith('a=rtcp:')) return 'a=rtcp:9 IN IP4 x.x.x.x'
  if (line.startsWith('a=ice-pwd:')) return 'a=ice-pwd:x'
  return line
}

/** A relay's own address is a server's and stays; its related address is a member's. */
function maskReport(report: Report): Report {
  const masked = { ...report }
  const fields =
    report.candidateType === 'relay' ? ['relatedAddress'] : ['ipAddress', 'ip', 'address', 'relatedAddress']
  for (const field of fields) if (masked[field]) masked[field] = maskAddress(String(masked[field]))
  return masked
}
