import { readdirSync, readFileSync, readlinkSync } from 'node:fs'
import { attempt } from 'es-toolkit'
import type { Member } from '../fixtures/meeting/member.ts'

/** The ports of a member's application, such as "udp:1234". */
export function portsOf({ application }: Member): string[] {
  const descriptors = application.processes().flatMap((line) => {
    const folder = `/proc/${Number.parseInt(line)}/fd`
    return readdirSync(folder).map((name) => attempt(() => readlinkSync(`${folder}/${name}`))[1])
  })
  return ['udp', 'tcp'].flatMap((protocol) =>
    readFileSync(`/proc/net/${protocol}`, 'utf8')
      .split('\n')
      .map((line) => line.trim().split(/\s+/))
      .filter((fields) => descriptors.includes(`socket:[${fields[9]}]`))
      .map(([, address]) => `${protocol}:${Number.parseInt(address!.split(':')[1]!, 16)}`),
  )
}
