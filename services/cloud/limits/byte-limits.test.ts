import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { type IncomingMessage, request } from 'node:http'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, onTestFinished, test } from 'vitest'
import { WebSocket } from 'ws'
import { firestore, type Person } from '../testing/client.ts'
import { startTestCloud } from '../testing/test-cloud.ts'
import { bodyLimits } from './body-budget.ts'
import { largestBacklog, rates } from './limits.ts'

const root = 'projects/orvelle/databases/(default)/documents'

const tokenOf = (person: Omit<Person, 'call'>) => person.accounts.currentUser!.getIdToken()

test('a client that follows one large document again and again loses its channel, and the memory is free', async () => {
  const { newcomer, port } = await startTestCloud()
  const eve = await newcomer('Eve')
  const profile = firestore.doc(eve.documents, 'users', eve.uid)
  await firestore.updateDoc(profile, { filler: 'x'.repeat(190_000) })

  const headers = `Authorization: Bearer ${await tokenOf(eve)}`
  const channel = `http://127.0.0.1:${port}/google.firestore.v1.Firestore/Listen/channel`
  const post = (address: string, messages: object[]) => {
    const texts = messages.map((message, place) => [`req${place}___data__`, JSON.stringify(message)])
    return fetch(address, { method: 'POST', body: new URLSearchParams([['headers', headers], ...texts]) })
  }
  const greeting = await (await post(channel, [])).text()
  const session = `${channel}?SID=${/"c","([^"]+)"/.exec(greeting)![1]}`
  const listen = { addTarget: { targetId: 2, documents: { documents: [`${root}/users/${eve.uid}`] } } }
  const before = process.memoryUsage().heapUsed
  await post(
    session,
    Array<object[]>(1000)
      .fill([listen, { removeTarget: 2 }])
      .flat(),
  )
  expect(process.memoryUsage().heapUsed - before).toBeLessThan(10 * largestBacklog)
  expect((await post(session, [])).status).toBe(400)
})

test('a client that asks for a large value and never reads is disconnected', async () => {
  const { newcomer, port } = await startTestCloud()
  const eve = await newcomer('Eve')
  const socket = new WebSocket(`ws://127.0.0.1:${port}/.ws`)
  onTestFinished(() => socket.terminate())
  await once(socket, 'message')
  const send = (a: string, b: object) => {
    const parts = JSON.stringify({ t: 'd', d: { r: 1, a, b } }).match(/.{1,16384}/g)!
    for (const part of [String(parts.length), ...parts]) socket.send(part)
  }
  const p = `users-online/${eve.uid}`
  for (const [action, body] of [
    ['auth', { cred: await tokenOf(eve) }],
    ['p', { p, d: { filler: 'x'.repeat(400_000) } }],
  ] as const) {
    send(action, body)
    expect(String(await once(socket, 'message'))).toContain('"ok"')
  }

  let answers = 0
  socket.on('message', () => answers++)
  const ended = once(socket, 'close')
  socket.pause()
  for (let time = 0; time < 1000; time++) send('g', { p })
  await sleep(500)
  socket.resume()
  await ended
  expect(answers).toBeLessThan(50)
})

test('an account can ask only so much in a minute', async () => {
  const { newcomer, port } = await startTestCloud()
  const eve = await newcomer('Eve')
  const headers = { 'X-Forwarded-For': '192.0.2.66' }
  const token = await tokenOf(eve)
  const channel = `http://127.0.0.1:${port}/google.firestore.v1.Firestore/Listen/channel`
  const query = { parent: root, structuredQuery: { from: [{ collectionId: 'orvelles' }] } }
  const listen = { addTarget: { targetId: 2, query } }
  const messages = Array<object[]>(rates.reads.perAccount).fill([listen, { removeTarget: 2 }])
  const texts = messages.flat().map((message, place) => [`req${place}___data__`, JSON.stringify(message)])
  const body = new URLSearchParams([['headers', `Authorization: Bearer ${token}`], ...texts])
  await fetch(channel, { method: 'POST', headers, body })

  const socket = new WebSocket(`ws://127.0.0.1:${port}/.ws`, { headers })
  onTestFinished(() => socket.terminate())
  await once(socket, 'message')
  const ask = async (a: string, b: object) => {
    socket.send(JSON.stringify({ t: 'd', d: { r: 1, a, b } }))
    return String(await once(socket, 'message'))
  }
  expect(await ask('auth', { cred: token })).toContain('"ok"')
  expect(await ask('g', { p: `users-online/${eve.uid}` })).toContain('TOO_MANY_ATTEMPTS')
})

test('an account can store only so much in a day, and feedback takes no memory', async () => {
  const { newcomer, port, cloud } = await startTestCloud()
  const eve = await newcomer('Eve')
  const headers = { Authorization: `Bearer ${await tokenOf(eve)}`, 'X-Forwarded-For': '192.0.2.66' }
  const store = async (name: string) => {
    const fields = {
      uid: { stringValue: eve.uid },
      deviceId: { stringValue: name },
      filler: { stringValue: 'x'.repeat(190_000) },
    }
    const writes = [
      { update: { name: `${root}/session-feedback/${name}`, fields } },
      { update: { name: `${root}/users-online/${eve.uid}@${name}`, fields } },
    ]
    const body = JSON.stringify({ writes })
    return (await fetch(`http://127.0.0.1:${port}/v1/${root}:commit`, { method: 'POST', headers, body })).status
  }
  const answers: number[] = []
  for (let time = 0; time < 10; time++) answers.push(await store(`${time}`))
  const most = Math.floor(rates.growth.perAccount / 2 / 190_000)
  expect(answers).toEqual([...Array<number>(most).fill(200), ...Array<number>(10 - most).fill(403)])
  expect(cloud.documents.list('session-feedback')).toEqual([])
  expect(cloud.documents.get('session-feedback/0')?.data.uid).toBe(eve.uid)
})

test('rooms count as storage, too', async () => {
  const { people, port } = await startTestCloud()
  const [eve] = (await people('Eve')) as [Person]
  const headers = { Authorization: `Bearer ${await tokenOf(eve)}`, 'X-Forwarded-For': '192.0.2.66' }
  const long = 'x'.repeat(1000)
  const make = async () => {
    const orvelle = { id: randomUUID(), name: long, version: long, createdAt: long, password: long, ephemeral: false }
    const body = JSON.stringify({ orvelle })
    const address = `http://127.0.0.1:${port}/orvelle/us-central1/createOrvelle`
    return (await fetch(address, { method: 'POST', headers, body })).status
  }
  const answers = await Promise.all(Array.from({ length: 550 }, make))
  expect(answers.filter((status) => status === 200).length).toBeLessThan(rates.growth.perAccount / 4000)
})

test('a stranger can hold only so much memory with requests and messages that have no end', async () => {
  const { port } = await startTestCloud()
  const headers = { 'X-Forwarded-For': '192.0.2.66' }
  const part = Buffer.alloc(900_000)
  const before = process.memoryUsage().arrayBuffers
  const ends = Array.from({ length: 100 }, async () => {
    const options = { method: 'POST', headers: { ...headers, 'Content-Length': '1000000' }, agent: false }
    const ask = request(`http://127.0.0.1:${port}/identitytoolkit.googleapis.com/v1/accounts:signUp`, options)
    ask.on('error', () => undefined) // The cloud may refuse it before it has read everything.
    onTestFinished(() => void ask.destroy())
    ask.write(part)
    const [answer] = (await once(ask, 'response')) as [IncomingMessage]
    return answer.statusCode
  })
  expect(await Promise.race(ends)).toBe(403)
  await sleep(500)
  expect(process.memoryUsage().arrayBuffers - before).toBeLessThan(2 * bodyLimits.ofAddress)

  const socket = new WebSocket(`ws://127.0.0.1:${port}/.ws`, { headers })
  await once(socket, 'message')
  socket.send('100')
  const ended = once(socket, 'close')
  for (let part = 0; part < 99; part++) socket.send('x'.repeat(16_384))
  await ended
})
