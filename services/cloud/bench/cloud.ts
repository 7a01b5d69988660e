import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { findFreePort } from '@orvelle/services-common/find-free-port.ts'
import { signInWithEmailAndPassword } from 'firebase/auth'
import { ref, set } from 'firebase/database'
import { WebSocket, WebSocketServer } from 'ws'
import type { Account } from '../accounts/accounts.ts'
import { hashPassword } from '../accounts/passwords.ts'
import { Store } from '../store/store.ts'
import { firestore, makeNewcomer, makePerson, type Person } from '../testing/client.ts'
import { comeOnline } from '../testing/come-online.ts'
import { makeRoom } from '../testing/make-room.ts'

const { doc, onSnapshot, updateDoc } = firestore

export interface BenchRow {
  name: string
  value: number
  unit: string
  baseline: number
}

const users = 500
const rooms = 200
const membersPerRoom = 10
const rounds = 50
const secret = 'the same for all'

/** Runs the cloud in its own process and measures it with many real clients. */
export async function benchCloud(): Promise<BenchRow[]> {
  const folder = mkdtempSync(join(tmpdir(), 'cloud-bench-'))
  const port = await findFreePort()
  await writeAccounts(folder)
  const file = fileURLToPath(new URL('../start.ts', import.meta.url))
  const server = spawn(process.execPath, [file, `--folder=${folder}`, `--port=${port}`], {
    stdio: ['pipe', 'pipe', 'inherit'],
  })
  try {
    await once(server.stdout, 'data')
    const emptyMemory = memoryOf(server.pid!)
    const relay = await measureRelay()
    const written = await measureDocuments({ port, folder })
    const people = await gather(port)
    const seen = await measurePresence(people)
    const memory = memoryOf(server.pid!)
    return [
      row('document written to document seen, median', written, 'ms', relay),
      row(`presence change seen, ${users} users in ${rooms} rooms, median`, seen, 'ms', relay),
      row(`server's memory with ${users} users`, memory, 'MB', emptyMemory),
    ]
  } finally {
    server.kill('SIGKILL')
    await once(server, 'exit')
    rmSync(folder, { recursive: true })
  }
}

const row = (name: string, value: number, unit: string, baseline: number): BenchRow => ({ name, value, unit, baseline })

/** The baseline: a WebSocket server that relays messages from one client to another. */
async function measureRelay(): Promise<number> {
  const server = new WebSocketServer({ host: '127.0.0.1', port: 0 })
  await once(server, 'listening')
  server.on('connection', (from) => {
    from.on('message', (message) => server.clients.forEach((to) => to !== from && to.send(message)))
  })
  const address = `ws://127.0.0.1:${(server.address() as AddressInfo).port}`
  const [writer, reader] = [new WebSocket(address), new WebSocket(address)]
  await Promise.all([once(writer, 'open'), once(reader, 'open')])
  const times = await repeat(async () => {
    const arrived = once(reader, 'message')
    writer.send('news')
    await arrived
  })
  writer.terminate()
  reader.terminate()
  server.close()
  return median(times)
}

async function measureDocuments(cloud: { port: number; folder: string }): Promise<number> {
  const [writer, reader] = await Promise.all([makePerson(cloud, 'Writer'), makePerson(cloud, 'Reader')])
  const { id } = await makeRoom([writer, reader])
  const room = doc(writer.documents, 'orvelles', id)
  let name = ''
  let onChange: () => void = () => undefined
  const stop = onSnapshot(doc(reader.documents, 'orvelles', id), (found) => {
    name = String(found.get('name'))
    onChange()
  })
  await updateDoc(room, { name: 'ready' })
  const times = await repeat(async (turn) => {
    const arrived = new Promise<void>((resolve) => (onChange = () => name === `${turn}` && resolve()))
    void updateDoc(room, { name: `${turn}` })
    await arrived
  })
  stop()
  await Promise.all([writer.end(), reader.end()])
  return median(times)
}

/** The accounts are there from the start, verified and all with one password. */
async function writeAccounts(folder: string): Promise<void> {
  const password = await hashPassword(secret)
  const store = new Store(join(folder, 'cloud.sqlite'))
  const accounts = store.map<Account>('accounts')
  for (let place = 0; place < users; place++) {
    const [uid, email] = [`User${place}`, `user${place}@example.com`]
    const account = { uid, email, emailVerified: true, password, providers: [], createdAt: 0, signInsSince: 0 }
    accounts.set(uid, account)
  }
  store.close()
}

/** Signs all users in, joins their rooms and brings them online. */
async function gather(port: number): Promise<Person[]> {
  const people = await makeMany(users, (place) =>
    makeNewcomer(port, `User${place}`, (accounts, email) => signInWithEmailAndPassword(accounts, email, secret)),
  )
  await makeMany(rooms, (room) => {
    const places = Array.from({ length: membersPerRoom }, (_, place) => (room * 7 + place * place * 11) % users)
    return makeRoom([...new Set(places)].map((place) => people[place]!))
  })
  await makeMany(users, (place) => comeOnline(people[place]!))
  return people
}

/** Twenty at a time. */
async function makeMany<Made>(count: number, make: (place: number) => Promise<Made>): Promise<Made[]> {
  const made: Made[] = []
  while (made.length < count) {
    const some = Array.from({ length: Math.min(20, count - made.length) }, (_, place) => make(made.length + place))
    made.push(...(await Promise.all(some)))
  }
  return made
}

/** Times a user's presence change until every collaborator has seen it. */
async function measurePresence(people: Person[]): Promise<number> {
  const [shown] = people as [Person]
  const device = ref(shown.realtime, `users-online/${shown.uid}/bench/online`)
  const times: number[] = []
  let startedAt = 0
  let isOnline = true
  const unaware = new Set<string>()
  const watchers = new Set<string>()
  for (const { documents, uid } of people) {
    onSnapshot(doc(documents, 'user-presence', uid), (found) => {
      const status = found.get(`friends.${shown.uid}.status`) as string | undefined
      if (status) watchers.add(uid)
      if ((status === 'available') === isOnline && unaware.delete(uid)) times.push(performance.now() - startedAt)
    })
  }
  await sleep(2000)
  for (let turn = 0; turn < rounds; turn++) {
    isOnline = !isOnline
    await sleep(500) // The cloud collects changes in quick succession.
    for (const uid of watchers) unaware.add(uid)
    startedAt = performance.now()
    await set(device, isOnline)
    while (unaware.size) await sleep(5)
  }
  return median(times)
}

async function repeat(act: (turn: number) => Promise<void>): Promise<number[]> {
  const times: number[] = []
  for (let turn = 0; turn < 4 * rounds; turn++) {
    const startedAt = performance.now()
    await act(turn)
    times.push(performance.now() - startedAt)
  }
  return times
}

const median = (values: number[]): number => values.sort((a, b) => a - b)[Math.floor(values.length / 2)]!

const memoryOf = (pid: number): number =>
  Number(/VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))?.[1]) / 1024
