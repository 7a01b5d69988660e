import { fork } from 'node:child_process'
import { once } from 'node:events'
import { readdirSync, readFileSync, readlinkSync } from 'node:fs'
import path from 'node:path'
import { attempt } from 'es-toolkit'
import type { WeakLink } from '../fixtures/conference/distant-server.ts'
import type { Member } from '../fixtures/meeting/member.ts'
import { launchOffice, type Office } from '../fixtures/office.ts'

/** From now on, this member of a call has such a link to the conference server. */
export type Weaken = (member: Member, link: Omit<WeakLink, 'ports'>) => void

/** Does a benchmark's work in an office that is far away from its conference server. */
export async function inDistantOffice<Result>(
  work: (office: Office, weaken: Weaken) => Promise<Result>,
): Promise<Result> {
  const office = await launchOffice({ hasConference: true })
  const server = fork(
    path.join(import.meta.dirname, '../fixtures/conference/distant-server.ts'),
    [`--key-file=${office.servicesFolder}/conference.key`, `--port=${office.conferencePort}`],
    { stdio: ['pipe', 'pipe', 'inherit', 'ipc'] },
  )
  const weaken: Weaken = (member, link) => void server.send({ ports: portsOf(member), ...link } satisfies WeakLink)
  try {
    await once(server.stdout!, 'data')
    return await office.during(() => work(office, weaken))
  } finally {
    server.kill()
  }
}

function portsOf({ application }: Member): string[] {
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
