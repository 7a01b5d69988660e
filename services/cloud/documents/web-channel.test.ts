import { EventEmitter } from 'node:events'
import type { ServerResponse } from 'node:http'
import { expect, onTestFinished, test, vi } from 'vitest'
import { WebChannel } from './web-channel.ts'

/** A fake response that records what is written to it. */
function makeAnswer() {
  const written: string[] = []
  const answer: EventEmitter = Object.assign(new EventEmitter(), {
    write: (text: string) => written.push(text),
    end: () => answer.emit('end'),
  })
  return { written, response: answer as unknown as ServerResponse }
}

test('a message that reaches the disk after the client has asked again is still sent', () => {
  let send: (message: object) => void = () => undefined
  const held: (() => void)[] = []
  const openStream = (given: typeof send) => {
    send = given
    return { receive: () => undefined, end: () => undefined }
  }
  const channel = new WebChannel(
    openStream,
    (tell) => held.push(tell),
    () => undefined,
  )
  onTestFinished(() => channel.end())
  const { written, response } = makeAnswer()
  send({ result: 'stored' })
  channel.hold(response, true, 1)
  for (const tell of held) tell()
  expect(written).toEqual(['27\n[[2,[{"result":"stored"}]]]'])
})

test('a channel lasts while its client asks on, and not much longer', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const ended = vi.fn()
  const stream = { receive: () => undefined, end: () => undefined }
  const channel = new WebChannel(
    () => stream,
    (tell) => tell(),
    ended,
  )
  let isCut = false
  const ask = () => {
    if (isCut) return
    const { response } = makeAnswer()
    response.once('end', () => setTimeout(ask, 100))
    channel.hold(response, false, 1)
  }
  ask()
  vi.advanceTimersByTime(3600_000)
  expect(ended).not.toHaveBeenCalled()
  isCut = true
  vi.advanceTimersByTime(120_000)
  expect(ended).toHaveBeenCalledOnce()
})
