import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { type AddressInfo, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { onDisconnect, ref, set } from 'firebase/database'
import { WebSocket, WebSocketServer } from 'ws'
import { firestore, makePerson, type Person } from '/work/main/services/cloud/testing/client.ts'
import { makeRoom } from '/work/main/services/cloud/testing/make-room.ts'

const { collection, doc, onSnapshot, query, setDoc, updateDoc, where } = firestore

export interface BenchRow {
  name: string
  value: number
  unit: string
  baseline: number
  ratio: number
}

const users = Number(process.env.U)
const rooms = Number(process.env.R)
const membersPerRoom = 10
const rounds = 50

/** The cloud as a process of its own, with a whole company of real clients on it. */
export async function benchCloud(): Promise<BenchRow[]> {
  const folder = mkdtempSync(join(tmpdir(), 'cloud-bench-'))
  const port = await findFreePort()
  const file = fileURLToPath(new URL('/work/main/services/cloud/start.ts', 'file:///work/main/services/cloud/bench.ts'))
  const server = spawn(
    process.execPath,
    [
      '--import',
      '/tmp/cloud-mem.mjs',
      ...(process.env.F ?? '--no-warnings').split(' '),
      file,
      `--folder=${folder}`,
      `--port=${port}`,
    ],
    {
      stdio: ['pipe', 'pipe', 'inherit'],
    },
  )
  try {
    await once(server.stdout, 'data')
    const emptyMemory = memoryOf(server.pid!)
    console.log('up')
    const relay = await measureRelay()
    const written = await measureDocuments(port)
    console.log('written', written)
    const people = await gather(port)
    console.log('gathered', memoryOf(server.pid!))
    const seen = await measurePresence(people)
    server.kill('SIGUSR2')
    await new Promise((r) => setTimeout(r, 12000))
    const memory = memoryOf(server.pid!)
    return [
      row('document written to document seen, median', written, 'ms', relay),
      row(`presence change seen, ${users} users in ${rooms} rooms, median`, seen, 'ms', relay),
      row(`server's memory with ${users} users`, memory, 'MB', emptyMemory),
    ]
  } finally {
    server.kill('SIGTERM')
    await once(server, 'exit')
    rmSync(folder, { recursive: true })
  }
}

const row = (name: string, value: number, unit: string, baseline: number): BenchRow => ({
  name,
  value: round(value),
  unit,
  baseline: round(baseline),
  ratio: round(value / baseline),
})

/** The simplest way from one client to another: a WebSocket server that passes messages on. */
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

async function measureDocuments(port: number): Promise<number> {
  const [writer, reader] = await Promise.all([makePerson(port, 'Writer'), makePerson(port, 'Reader')])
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

/** Everybody signs up, joins rooms and listens to what the application listens to. */
async function gather(port: number): Promise<Person[]> {
  const people: Person[] = []
  for (let first = 0; first < users; first += 20) {
    const some = Array.from({ length: 20 }, (_, place) => makePerson(port, `User${first + place}`))
    people.push(...(await Promise.all(some)))
  }
  console.log('signed', Date.now())
  for (let room = 0; room < rooms; room++) {
    const places = Array.from({ length: membersPerRoom }, (_, place) => (room * 7 + place * place * 11) % users)
    await makeRoom([...new Set(places)].map((place) => people[place]!))
  }
  console.log('rooms', Date.now())
  for (const { documents, realtime, uid } of people) {
    onSnapshot(query(collection(documents, 'orvelles'), where('members', 'array-contains', uid)), () => undefined)
    onSnapshot(collection(documents, 'users', uid, 'invites'), () => undefined)
    onSnapshot(doc(documents, 'user-management', uid), () => undefined)
    onSnapshot(doc(documents, 'user-presence', uid), () => undefined)
    await setDoc(doc(documents, 'users-online', `${uid}@bench`), { uid, deviceId: 'bench', status: 'online' })
    const device = ref(realtime, `users-online/${uid}/bench`)
    await set(device, { online: true })
    await onDisconnect(device).set({ online: false })
  }
  return people
}

/** From one person's change to the moment when each of those who see him knows. */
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
  await new Promise((resolve) => setTimeout(resolve, 2000))
  for (let turn = 0; turn < rounds; turn++) {
    isOnline = !isOnline
    for (const uid of watchers) unaware.add(uid)
    startedAt = performance.now()
    await set(device, isOnline)
    while (unaware.size) await new Promise((resolve) => setTimeout(resolve, 5))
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

const round = (value: number): number => Number(value.toPrecision(3))

const memoryOf = (pid: number): number =>
  Number(/VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))?.[1]) / 1024

async function findFreePort(): Promise<number> {
  const server = createServer().listen(0, '127.0.0.1')
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  server.close()
  await once(server, 'close')
  return port
}
