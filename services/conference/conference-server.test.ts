import { once } from 'node:events'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { WebSocket } from 'ws'
import { channelLimits } from './bridge/channel.ts'
import { pictureLimits } from './bridge/pictures.ts'
import { strangersOfOneAddress } from './conference-server.ts'
import { TestMember } from './testing/test-member.ts'
import { type Place, signToken, startTestServer } from './testing/test-server.ts'

async function start() {
  const server = await startTestServer()
  onTestFinished(server.close)
  return server
}

const hasText = (text: string) => (stanza: { getChildText(name: string): string | null }) =>
  stanza.getChildText('body') === text
const isAnswerTo =
  (id: string) =>
  ({ attrs, name }: { attrs: Record<string, string>; name: string }) =>
    attrs.id === id && name !== 'presence'

test('only a token that the cloud made for this conference is accepted', async () => {
  const server = await start()
  const good = server.place('kitchen', 'Ann')
  const withToken = (jwtToken: string): Place => ({ ...good, jwtToken })
  const claims = { use: 'conference', conference: 'capture', room: 'kitchen', endpointId: 'abcd1234', exp: 9e9 }
  const places: Record<string, [Place, answer: string]> = {
    good: [good, 'success'],
    'signed with another key': [withToken(signToken(claims, 'another')), 'failure'],
    'changed after signing': [withToken(good.jwtToken.replace(/\.\w/, '.f')), 'failure'],
    'run out': [server.place('kitchen', 'Ann', 'capture', { exp: Date.now() / 1000 - 1 }), 'failure'],
    'of the other conference': [withToken(server.place('kitchen', 'Ann', 'av').jwtToken), 'failure'],
    'for another use': [server.place('kitchen', 'Ann', 'capture', { use: 'sign-in' }), 'failure'],
    missing: [withToken(''), 'failure'],
  }
  for (const [kind, [place, answer]] of Object.entries(places)) {
    const member = await TestMember.connect(place, 'kitchen')
    expect(member.received.at(-1)!.name, kind).toBe(answer)
  }
})

test('a token opens one room, under one name', async () => {
  const server = await start()
  const place = server.place('kitchen', 'Ann')
  const member = await TestMember.connect(place, 'kitchen')
  for (const address of [`cellar@${place.mucUrl}/${place.endpointId}`, `${member.room}/somebody`]) {
    member.send(`<presence to="${address}"/>`)
    const refusal = await member.next(({ attrs }) => attrs.from === address)
    expect(refusal.getChild('error')?.getChild('not-allowed')).toBeDefined()
  }
})

test('a connection that has outlived its token cannot enter, and those inside stay', async () => {
  const server = await start()
  const inside = await TestMember.join(server.place('kitchen', 'Ann'), 'kitchen')
  const late = await TestMember.connect(server.place('kitchen', 'Bob'), 'kitchen')
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 2 * 3600_000 })
  onTestFinished(() => void vi.useRealTimers())
  late.send(`<presence to="${late.room}/${late.place.endpointId}"/>`)
  const refusal = await late.next(({ name }) => name === 'presence')
  expect(refusal.getChild('error')?.getChild('not-authorized')).toBeDefined()
  inside.send(`<presence to="${inside.room}/${inside.place.endpointId}"><videomuted>true</videomuted></presence>`)
  await inside.next((stanza) => stanza.getChildText('videomuted') === 'true')
})

test('conferences of the two kinds are apart, even under one name', async () => {
  const server = await start()
  const ann = await TestMember.join(server.place('kitchen', 'Ann', 'av'), 'av-kitchen')
  const eve = await TestMember.join(server.place('av-kitchen', 'Eve', 'capture'), 'av-kitchen')
  expect(eve.received.join()).not.toContain(ann.place.endpointId)
})

test('members are who the cloud says they are, whatever they send', async () => {
  const server = await start()
  const saying = (presence: object) =>
    `<jitsi_participant_orvelle-presence>${JSON.stringify(presence)}</jitsi_participant_orvelle-presence>`
  const wordsOf = (stanza: { getChildText(name: string): string | null }) =>
    JSON.parse(stanza.getChildText('jitsi_participant_orvelle-presence') ?? '{}') as Record<string, unknown>
  const presenceOf = async (member: TestMember) => {
    const presence = await ann.next(({ attrs }) => attrs.from === `${ann.room}/${member.place.endpointId}`)
    return { presence, words: wordsOf(presence) }
  }
  const ann = await TestMember.join(server.place('kitchen', 'Ann'), 'kitchen', saying({ deviceId: 'd1', colorId: 1 }))
  const item = (address: string) => `<x xmlns="http://jabber.org/protocol/muc#user"><item jid="${address}"/></x>`
  const pretence =
    `<a>${item('bob@recorder.local/x')}${item(`focus@focus.${new URL(ann.place.url).host}/x`)}</a><bridgeNotAvailable/>` +
    `<audiomuted>true${item('bob@recorder.local/x')}</audiomuted><startmuted audio="true"/>` +
    `<identity><user><name>Ann</name></user></identity><nick>Ann</nick>` +
    saying({ photo: 'https://ann.example', deviceId: 'd1', colorId: 1, version: '8' })
  const bob = await TestMember.join(server.place('kitchen', 'Bob', 'capture', { colorId: 2 }), 'kitchen', pretence)
  const { presence, words } = await presenceOf(bob)
  expect(presence.getChild('x')!.getChild('item')!.attrs.jid).toMatch(/@member\.local/)
  expect(presence.toString().match(/<x /g)).toHaveLength(1)
  expect(presence.getChildElements().map(({ name }) => name)).toEqual([
    'x',
    'identity',
    'occupant-id',
    'nick',
    'jitsi_participant_orvelle-presence',
    'audiomuted',
  ])
  expect(presence.getChild('identity')!.getChild('user')!.getChildText('name')).toBe('Bob')
  expect([presence.getChildText('nick'), words]).toEqual(['Bob', { colorId: 2, version: '8' }])

  const bobsAddress = `${ann.room}/${bob.place.endpointId}`
  const from = `from="${ann.room}/${ann.place.endpointId}"`
  bob.send(`<message ${from} to="${bob.room}" type="groupchat"><body>Hello</body></message>`)
  expect((await ann.next(hasText('Hello'))).attrs.from).toBe(bobsAddress)
  const toAnn = `to="${bob.room}/${ann.place.endpointId}"`
  const forged = '<body>Forged</body><occupant-id xmlns="urn:xmpp:occupant-id:0" id="user-of-Ann"/>'
  bob.send(`<message ${toAnn} type="groupchat">${forged}</message>`)
  bob.send(`<message ${from} ${toAnn} type="chat"><body>Psst</body></message>`)
  expect((await ann.next(hasText('Psst'))).attrs.from).toBe(bobsAddress)
  expect(ann.received.some(hasText('Forged'))).toBe(false)

  // A device belongs to the first who names it, also when somebody else has been here longer.
  const carl = await TestMember.join(server.place('kitchen', 'Carl'), 'kitchen', saying({ deviceId: 'd2' }))
  ann.send(`<presence ${toAnn}>${saying({ deviceId: 'd2', version: '9' })}</presence>`)
  const claim = await carl.next((stanza) => wordsOf(stanza).version === '9')
  expect(wordsOf(claim)).toEqual({ version: '9' })
})

test('a device that comes back takes the place of its old connection', async () => {
  const server = await start()
  const join = (name: string, deviceId: string) => {
    const profile = `<jitsi_participant_orvelle-presence>${JSON.stringify({ deviceId })}</jitsi_participant_orvelle-presence>`
    return TestMember.join(server.place('kitchen', name), 'kitchen', profile)
  }
  const lost = await join('Ann', 'd1')
  const others = [await join('Ann', 'd2'), await join('Bob', 'd1')]
  const back = await join('Ann', 'd1')
  await lost.next(({ attrs }) => attrs.type === 'unavailable')
  const ids = back.received.filter(({ name }) => name === 'presence').map(({ attrs }) => attrs.from.split('/')[1])
  expect(ids).toEqual(['focus', ...[...others, back].map(({ place }) => place.endpointId)])
})

test('a newcomer gets the earlier messages and the same meeting id', async () => {
  const server = await start()
  const ann = await TestMember.join(server.place('kitchen', 'Ann'), 'kitchen')
  const forged =
    '<delay xmlns="urn:xmpp:delay" stamp="2001-01-01T00:00:00Z"/><occupant-id xmlns="urn:xmpp:occupant-id:0" id="bob"/>' +
    '<nick xmlns="http://jabber.org/protocol/nick">Bob</nick>'
  ann.send(`<message to="${ann.room}" type="groupchat" id="m1"><body>Early</body>${forged}</message>`)
  await ann.next(hasText('Early'))
  const bob = await TestMember.join(server.place('kitchen', 'Bob'), 'kitchen')
  const text = await bob.next(hasText('Early'))
  expect(text.attrs).toMatchObject({ id: 'm1', from: `${ann.room}/${ann.place.endpointId}` })
  expect(Math.abs(Date.parse(text.getChild('delay')!.attrs.stamp) - Date.now())).toBeLessThan(10_000)
  expect(text.getChildren('occupant-id').map(({ attrs }) => attrs.id)).toEqual(['user-of-Ann'])
  expect(text.getChildren('nick').map((name) => name.getText())).toEqual(['Ann'])

  const meetings = [ann, bob].map(async (member) => {
    member.send(
      `<iq type="get" id="info" to="${member.room}"><query xmlns="http://jabber.org/protocol/disco#info"/></iq>`,
    )
    return (await member.next(isAnswerTo('info'))).getChild('query')!.getChild('x')!.toString()
  })
  const [anns, bobs] = await Promise.all(meetings)
  expect(anns).toMatch(/<value>[\w-]{36}</)
  expect(bobs).toBe(anns)
})

test('one account cannot take all places, and its oldest one in a room makes way for a new one', async () => {
  const server = await start()
  const joinKitchen = (name: string) => TestMember.join(server.place('kitchen', name), 'kitchen')
  const eves = await Promise.all(Array.from({ length: 10 }, () => joinKitchen('Eve')))
  await expect(joinKitchen('Eve')).rejects.toThrow('429')
  const ann = await joinKitchen('Ann')
  const seen = ann.received.filter(({ name, attrs }) => name === 'presence' && !attrs.from.endsWith('/focus'))
  expect(seen).toHaveLength(5 + 1)
  eves[0]!.socket.close()
  await eves[0]!.ended
  await expect.poll(() => joinKitchen('Eve').then(() => 'joined', String)).toBe('joined')
})

test('connections without a valid token are limited for each address', async () => {
  const server = await start()
  const { websocketUrl } = server.place('kitchen', 'Ann')
  const connect = async (address: string) => {
    const socket = new WebSocket(websocketUrl, 'xmpp', { headers: { 'X-Forwarded-For': address } })
    const outcome = once(socket, 'open').then(() => 'open', String)
    return { socket, outcome: await outcome }
  }
  const all = await Promise.all(Array.from({ length: strangersOfOneAddress + 1 }, () => connect('192.0.2.1')))
  expect(all.filter(({ outcome }) => outcome !== 'open').map(({ outcome }) => outcome)).toEqual([
    expect.stringContaining('429'),
  ])
  expect((await connect('192.0.2.2')).outcome).toBe('open')
  all.find(({ outcome }) => outcome === 'open')!.socket.terminate()
  await expect.poll(async () => (await connect('192.0.2.1')).outcome).toBe('open')
})

test('who has left a room for good is removed from its calls, and enters them only with a new token', async () => {
  const server = await start()
  const placeOf = (name: string, issuedAt: number) => server.place('kitchen', name, 'capture', { issuedAt })
  const ann = await TestMember.join(placeOf('Ann', 1), 'kitchen')
  const bob = await TestMember.join(placeOf('Bob', 1), 'kitchen')
  const stubborn = await TestMember.join(placeOf('Bob', 1), 'kitchen')
  const removal = { use: 'removal', userId: 'user-of-Bob', conferences: ['kitchen'], issuedAt: 2, exp: 9e9 }
  const tell = async (claims: object, key?: string) => {
    const headers = { Authorization: server.sign({ ...removal, ...claims }, key) }
    return (await fetch(`${bob.place.url}/removal`, { headers })).status
  }
  expect([await tell({}, 'guess'), await tell({ use: 'conference' }), await tell({ exp: 1 })]).toEqual([403, 403, 403])
  stubborn.socket.pause() // It doesn't read the farewell, and goes on sending.
  expect(await tell({})).toBe(200)
  stubborn.send(`<presence to="${ann.room}/${stubborn.place.endpointId}"/>`)
  stubborn.send(`<message to="${ann.room}" type="groupchat"><body>Still here</body></message>`)
  await bob.ended
  const farewell = await ann.next(({ attrs }) => attrs.type === 'unavailable')
  expect(farewell.attrs.from).toBe(`${ann.room}/${bob.place.endpointId}`)
  expect(ann.socket.readyState).toBe(ann.socket.OPEN)
  await expect(TestMember.join(placeOf('Bob', 2), 'kitchen')).rejects.toThrow('403')
  const back = await TestMember.join(placeOf('Bob', 3), 'kitchen')
  expect(ann.received.some(hasText('Still here'))).toBe(false)
  await tell({ conferences: undefined, issuedAt: 3 })
  await back.ended
})

test('only the moderator removes somebody', async () => {
  const server = await start()
  const ann = await TestMember.join(server.place('kitchen', 'Ann'), 'kitchen')
  const bob = await TestMember.join(server.place('kitchen', 'Bob'), 'kitchen')
  const remove = (by: TestMember, whom: TestMember) => {
    const item = `<item nick="${whom.place.endpointId}" role="none"/>`
    by.send(
      `<iq type="set" id="kick" to="${by.room}"><query xmlns="http://jabber.org/protocol/muc#admin">${item}</query></iq>`,
    )
    return by.next(isAnswerTo('kick'))
  }
  expect((await remove(bob, ann)).getChild('error')?.getChild('forbidden')).toBeDefined()
  expect((await remove(ann, bob)).attrs.type).toBe('result')
  const farewell = await bob.next(({ attrs }) => attrs.type === 'unavailable')
  const statuses = farewell.getChild('x')!.getChildren('status')
  expect(statuses.map(({ attrs }) => attrs.code)).toEqual(['110', '307'])
})

test('what is too long, too deep or no message is refused, and nobody else notices', async () => {
  const server = await start()
  const ann = await TestMember.join(server.place('kitchen', 'Ann'), 'kitchen')
  const bob = await TestMember.join(server.place('kitchen', 'Bob'), 'kitchen')
  const long = 'x'.repeat(70_000)
  bob.send(`<message id="long" to="${bob.room}" type="groupchat"><body>${long}</body></message>`)
  expect((await bob.next(isAnswerTo('long'))).attrs.type).toBe('error')
  bob.send(`<presence to="${bob.room}/${bob.place.endpointId}"><nick>${long}</nick></presence>`)
  await bob.next(({ name, attrs }) => name === 'presence' && attrs.type === 'error')
  bob.send(`<iq type="set" id="dial" to="${bob.room}/focus"><dial xmlns="urn:xmpp:rayo:1" to="transcriber"/></iq>`)
  expect((await bob.next(isAnswerTo('dial'))).attrs.type).toBe('error')

  const toAnn = `to="${ann.room}/${ann.place.endpointId}"`
  const evils = [
    `<close ${toAnn} xmlns="jabber:client"/>`,
    `<message ${toAnn}>${'<a>'.repeat(30_000)}${'</a>'.repeat(30_000)}</message>`,
    `<message ${toAnn}>${'<a/>'.repeat(20_000)}</message>`,
    `<message ${toAnn}><a b="1" <c/></message>`,
    // Every client that gets it ends its connection. What can't be written is left out when it is passed on.
    `<message ${toAnn}><a xmlns="http://etherx.jabber.org/\u0001streams"><error/></a></message>`,
    'y'.repeat(300_000),
  ]
  for (const evil of evils) {
    const carl = await TestMember.join(server.place('kitchen', 'Carl'), 'kitchen')
    carl.send(evil)
    await carl.ended
  }
  bob.send(`<message to="${bob.room}" type="groupchat"><body>Still here</body></message>`)
  await ann.next(hasText('Still here'))
})

test('a member can have the server tell a room only so much', async () => {
  const server = await start()
  const members = await Promise.all(
    Array.from({ length: 20 }, (_, index) => TestMember.join(server.place('kitchen', `${index}`), 'kitchen')),
  )
  const [ann, eve] = members as [TestMember, TestMember]
  const change = `<presence to="${eve.room}/${eve.place.endpointId}"><audiomuted>true</audiomuted></presence>`
  for (let count = 0; count < 2000; count++) eve.send(change)
  await sleep(1000)
  const toldOfEve = ann.received.filter(({ attrs }) => attrs.from === `${ann.room}/${eve.place.endpointId}`)
  expect(toldOfEve.length).toBeLessThan(300)
})

test('a newcomer gets the latest texts of a room, and who enters again and again gets them only so often', async () => {
  const server = await start()
  const ann = await TestMember.join(server.place('kitchen', 'Ann'), 'kitchen')
  for (let count = 0; count < 30; count++) {
    ann.send(`<message to="${ann.room}" type="groupchat"><body>${count}${'x'.repeat(50_000)}</body></message>`)
  }
  await ann.next(({ children }) => String(children).includes('29x'))
  const textsOf = (members: TestMember[]) => members.flatMap(({ received }) => received.filter(isText))
  const isText = ({ name }: { name: string }) => name === 'message'
  const eves = await Promise.all(
    Array.from({ length: 5 }, () => TestMember.join(server.place('kitchen', 'Eve'), 'kitchen')),
  )
  await expect.poll(() => textsOf([eves[0]!]).length).toBe(19)
  for (const eve of eves) {
    const presence = `to="${eve.room}/${eve.place.endpointId}"`
    for (let count = 0; count < 20; count++)
      eve.send(`<presence ${presence} type="unavailable"/>`, `<presence ${presence}/>`)
  }
  await sleep(1000)
  expect(textsOf(eves).length).toBeLessThan(300)
})

test("a member can't keep the others busy with streams that come and go", async () => {
  const server = await start()
  const [ann, eve] = [
    await TestMember.join(server.place('kitchen', 'Ann'), 'kitchen'),
    await TestMember.join(server.place('kitchen', 'Eve'), 'kitchen'),
  ]
  const act = async (member: TestMember, action: string, source = '') => {
    const { sid } = (await member.invitation()).attrs
    const content = `<content name="audio"><description>${source}</description></content>`
    const jingle = `<jingle xmlns="urn:xmpp:jingle:1" action="${action}" sid="${sid}">${content}</jingle>`
    member.send(`<iq type="set" id="${action}" to="${member.room}/focus">${jingle}</iq>`)
  }
  await act(ann, 'session-accept')
  for (let count = 0; count < 60; count++) {
    await act(eve, 'source-add', '<source ssrc="7"/>')
    await act(eve, 'source-remove', '<source ssrc="7"/>')
  }
  await act(eve, 'source-add', '<source ssrc="8"/>')
  const changes = () => ann.received.filter((stanza) => /action="source/.test(stanza.toString()))
  await expect.poll(() => changes().at(-1)?.toString()).toContain('ssrc="8"')
  expect(changes().length).toBeLessThan(50)
})

async function openChannel(member: TestMember, path = ''): Promise<WebSocket> {
  const offer = await member.next((stanza) => stanza.getChild('jingle') !== undefined)
  const address = new URL(/url="([^"]+)"/.exec(offer.toString())![1]!)
  address.pathname += path
  return new WebSocket(address)
}

test('a newcomer gets what was sent to it before its channel opened, and a flood comes slowly', async () => {
  const server = await start()
  const ann = await TestMember.join(server.place('kitchen', 'Ann'), 'kitchen')
  const bob = await TestMember.join(server.place('kitchen', 'Bob'), 'kitchen')
  const sender = await openChannel(ann)
  await once(sender, 'open')
  sender.send(JSON.stringify({ colibriClass: 'EndpointMessage', msgPayload: 'early' }))
  sender.ping()
  await once(sender, 'pong')
  const received: unknown[] = []
  const receiver = await openChannel(bob)
  receiver.on('message', (data: Buffer) => received.push(JSON.parse(data.toString()).msgPayload))
  await expect.poll(() => received).toContain('early')

  // The others' applications would stand still for minutes if they got a flood at once.
  for (let count = 0; count < 5000; count++) {
    sender.send(JSON.stringify({ colibriClass: 'EndpointMessage', msgPayload: count }))
  }
  await expect.poll(() => received.length).toBeGreaterThan(300)
  await new Promise((resolve) => setTimeout(resolve, 1000))
  expect(received.length).toBeLessThan(2500)
})

test.each([
  ['messages', '', channelLimits],
  ['pictures', '/pictures', pictureLimits],
])('an account sends no more %s over many channels than over one', async (_kind, path, { burst, perMessage }) => {
  // No allowance grows meanwhile, and only the amount counts.
  const clock = vi.spyOn(performance, 'now').mockReturnValue(performance.now())
  vi.spyOn(process, 'threadCpuUsage').mockReturnValue({ user: 0, system: 0 })
  const server = await start()
  const enter = async (name: string) => {
    const member = await TestMember.join(server.place('kitchen', name), 'kitchen')
    const channel = await openChannel(member, path)
    await once(channel, 'open')
    return { id: member.place.endpointId, channel }
  }
  const [ann, eve, sameEve] = [await enter('Ann'), await enter('Eve'), await enter('Eve')]
  const text = 'x'.repeat(100_000)
  const messageTo = (to: string) =>
    path ? Buffer.from(`${to}\n${text}`) : JSON.stringify({ colibriClass: 'EndpointMessage', to, msgPayload: text })
  let received = 0
  ann.channel.on('message', (data: Buffer) => (received += data.includes(text) ? 1 : 0))
  const toNobody = messageTo('nobody')
  const cost = perMessage + toNobody.length
  for (let left = burst; left >= cost; left -= cost) eve.channel.send(toNobody)
  eve.channel.send(messageTo(ann.id))
  await expect.poll(() => received).toBe(1)
  sameEve.channel.send(messageTo(ann.id))
  await sleep(500)
  expect(received).toBe(1)
  clock.mockRestore()
  await expect.poll(() => received).toBe(2)
})

test('a message of countless small values, which takes long to read, reaches nobody', async () => {
  const server = await start()
  const [ann, eve] = [
    await TestMember.join(server.place('kitchen', 'Ann'), 'kitchen'),
    await TestMember.join(server.place('kitchen', 'Eve'), 'kitchen'),
  ]
  const received: unknown[] = []
  const receiver = await openChannel(ann)
  receiver.on('message', (data: Buffer) => received.push(JSON.parse(data.toString()).msgPayload))
  const sender = await openChannel(eve)
  await once(sender, 'open')
  const text = '"{},'.repeat(50_000)
  for (const msgPayload of [Array(50_000).fill({}), text]) {
    sender.send(JSON.stringify({ colibriClass: 'EndpointMessage', msgPayload }))
  }
  await expect.poll(() => received.at(-1)).toBe(text)
  expect(received.some(Array.isArray)).toBe(false)
})

async function enterWithPictures({ place }: Pick<Awaited<ReturnType<typeof start>>, 'place'>, name: string) {
  const member = await TestMember.join(place('kitchen', name), 'kitchen')
  const pictures = await openChannel(member, '/pictures')
  const received: string[] = []
  pictures.on('message', (data: Buffer) => received.push(data.toString('latin1')))
  await once(pictures, 'open')
  return { id: member.place.endpointId, pictures, received }
}

test('pictures reach those they are for, and a member who does not read misses some', async () => {
  const server = await start()
  const enter = (name: string) => enterWithPictures(server, name)
  const [ann, bob, carl] = [await enter('Ann'), await enter('Bob'), await enter('Carl')]
  await expect.poll(() => ann.received).toEqual([`${bob.id}\n`, `${carl.id}\n`])
  ann.pictures.send(`${bob.id}\nfor Bob`)
  ann.pictures.send(`${bob.id} ${carl.id}\nfor both`)
  await expect.poll(() => bob.received.slice(-2)).toEqual([`${ann.id}\nfor Bob`, `${ann.id}\nfor both`])
  await expect.poll(() => carl.received.at(-1)).toBe(`${ann.id}\nfor both`)
  expect(carl.received).not.toContain(`${ann.id}\nfor Bob`)

  bob.pictures.pause()
  const count = 40
  const picture = Buffer.concat([Buffer.from(`${bob.id} ${carl.id}\n`), Buffer.alloc(500_000, 'x')])
  for (let sent = 0; sent < count; sent++) {
    ann.pictures.send(picture)
    await once(carl.pictures, 'message')
  }
  bob.pictures.resume()
  ann.pictures.close()
  await expect.poll(() => bob.received.slice(-2)).toEqual([`${ann.id}\n`, `${ann.id}\n\0`])
  expect(bob.received.filter(({ length }) => length > 500_000).length).toBeLessThan(count)
})

test('a member who reads no pictures is disconnected from them before countless small ones fill the memory', async () => {
  const server = await start()
  const [ann, bob] = [await enterWithPictures(server, 'Ann'), await enterWithPictures(server, 'Bob')]
  bob.pictures.pause()
  for (let sent = 0; sent < 30; sent++) ann.pictures.send(Buffer.alloc(500_000, `${bob.id}\n`))
  for (let sent = 0; sent < 3000; sent++) ann.pictures.send(`${bob.id}\n`)
  await expect.poll(() => ann.received).toContain(`${bob.id}\n\0`)
})

test('a member that falls silent is removed', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'performance'] })
  onTestFinished(() => void vi.useRealTimers())
  const server = await start()
  const ann = await TestMember.join(server.place('kitchen', 'Ann'), 'kitchen')
  const bob = await TestMember.join(server.place('kitchen', 'Bob'), 'kitchen')
  for (let seconds = 0; seconds < 80; seconds += 4) {
    vi.advanceTimersByTime(4000)
    ann.send('<iq type="get" id="ping"><ping xmlns="urn:xmpp:ping"/></iq>')
    await ann.next(isAnswerTo('ping'))
    ann.received.length = 0
  }
  await bob.ended
  expect(ann.socket.readyState).toBe(ann.socket.OPEN)
})

test('nobody counts as silent while the server itself stands still', async () => {
  vi.useFakeTimers({ toFake: ['setInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  const server = await start()
  const ann = await TestMember.join(server.place('kitchen', 'Ann'), 'kitchen')
  const goesOnAt = performance.now() + 60_000
  const clock = vi.spyOn(performance, 'now').mockReturnValue(goesOnAt)
  onTestFinished(() => clock.mockRestore())
  vi.advanceTimersByTime(2000)
  ann.send('<iq type="get" id="ping"><ping xmlns="urn:xmpp:ping"/></iq>')
  await ann.next(isAnswerTo('ping'))
})

test('the configuration and keep-alive addresses allow every origin', async () => {
  const server = await start()
  const { configJsUrl, websocketKeepAliveUrl } = server.place('kitchen', 'Ann', 'av')
  for (const url of [configJsUrl, websocketKeepAliveUrl]) {
    const { status, headers } = await fetch(url)
    expect([status, headers.get('access-control-allow-origin'), headers.get('x-jitsi-shard')]).toEqual([
      200,
      '*',
      'local',
    ])
  }
  expect(await (await fetch(configJsUrl)).text()).toMatch(/^var config = \{ hiddenDomain: '[\w.]+' \}$/m)
})
