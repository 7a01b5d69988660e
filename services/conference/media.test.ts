import { createSocket } from 'node:dgram'
import { setTimeout as sleep } from 'node:timers/promises'
import { classes, Message, methods } from 'werift'
import { expect, onTestFinished, test } from 'vitest'
import { RecordedMember } from './testing/recorded-member.ts'
import { TestMember } from './testing/test-member.ts'
import { startTestServer } from './testing/test-server.ts'

const frames = [Buffer.from([0, 0, 0])]

async function start() {
  const server = await startTestServer()
  onTestFinished(server.close)
  return server
}

test('a stranger gets no answer from a media port, and keeps nobody from joining', async () => {
  const server = await start()
  const ann = await TestMember.join(server.place('kitchen', 'Ann'), 'kitchen')
  const { ufrag, candidates } = addressIn(await ann.invitation())

  const check = (sign: (message: Message) => Message) =>
    sign(
      new Message(methods.BINDING, classes.REQUEST)
        .setAttribute('USERNAME', `${ufrag}:x`)
        .setAttribute('PRIORITY', 1)
        .setAttribute('ICE-CONTROLLING', 2n ** 64n - 1n),
    ).bytes
  const emptyHello = Buffer.from('16feff0000000000000000000c010000000000000000000000', 'hex')
  const attacks = [check((message) => message), check((message) => message.addMessageIntegrity(Buffer.from('guess')))]
  const stranger = createSocket('udp4')
  let answers = 0
  stranger.on('message', () => answers++)
  const attack = setInterval(() => {
    for (const packet of [...attacks, emptyHello]) stranger.send(packet, Number(candidates[0]!.port), '127.0.0.1')
  }, 5)
  onTestFinished(() => {
    clearInterval(attack)
    stranger.close()
  })
  await sleep(100)

  const member = await RecordedMember.accept(ann, frames)
  onTestFinished(() => member.end())
  await sleep(100)
  expect(answers).toBe(0)
})

function addressIn(invitation: Awaited<ReturnType<TestMember['invitation']>>) {
  const transport = invitation.getChild('content')!.getChild('transport')!
  return { ufrag: transport.attrs.ufrag, candidates: transport.getChildren('candidate').map(({ attrs }) => attrs) }
}
