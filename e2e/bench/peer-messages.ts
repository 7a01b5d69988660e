import { type Figure, medianTime } from '@orvelle/shell/bench/figure.ts'
import { mean } from 'es-toolkit'
import type { Page } from 'playwright-core'
import type { Member } from '../fixtures/meeting/member.ts'

const batchCount = 21
/** A ping's times are whole milliseconds, so only the mean of many is exact enough. */
const pingsPerBatch = 30

/** A ping between two members of a session, against an echo on a bare data channel between the same two pages. */
export async function benchPeerMessages(asker: Member, answerer: Member): Promise<Figure> {
  const [near, far] = await Promise.all(
    [asker, answerer].map(({ application }) => application.page('background-renderer')),
  )
  const pingBare = await openBareChannel(near!, far!)
  const ping = async () => (await asker.person.do(() => services.peers.sendPings()))[0]!.rtt
  await asker.meets(answerer)
  await asker.hasDirectChannelTo(answerer)

  const [times, bare]: [number[], number[]] = [[], []]
  for (let batch = 0; batch < batchCount; batch++) {
    times.push(await meanOf(ping))
    bare.push(await meanOf(pingBare))
  }
  return medianTime('peer message round trip', times, bare)
}

async function meanOf(measure: () => Promise<number>): Promise<number> {
  const times: number[] = []
  for (let count = 0; count < pingsPerBatch; count++) times.push(await measure())
  return mean(times)
}

/** Returns a function that times one echo. */
async function openBareChannel(near: Page, far: Page): Promise<() => Promise<number>> {
  const [asking, echoing] = await Promise.all([near.evaluateHandle(createEnd), far.evaluateHandle(createEnd)])
  await echoing.evaluate(({ channel }) => void (channel.onmessage = ({ data }) => channel.send(data as string)))
  const offer = await asking.evaluate((end) => end.describe())
  const answer = await echoing.evaluate((end, offer) => end.describe(offer), offer)
  await asking.evaluate(async ({ connection, channel }, answer) => {
    await Promise.all([connection.setRemoteDescription(answer), new Promise((resolve) => (channel.onopen = resolve))])
  }, answer)
  return () =>
    asking.evaluate(async ({ channel }) => {
      const start = Date.now()
      channel.send('ping')
      await new Promise((resolve) => (channel.onmessage = resolve))
      return Date.now() - start
    })
}

/** Runs in a page. */
function createEnd() {
  const connection = new RTCPeerConnection()
  const channel = connection.createDataChannel('bare', { negotiated: true, id: 0 })
  async function describe(offer?: RTCSessionDescriptionInit): Promise<RTCSessionDescriptionInit> {
    if (offer) await connection.setRemoteDescription(offer)
    const gathered = new Promise(
      (resolve) => (connection.onicecandidate = ({ candidate }) => candidate ?? resolve(null)),
    )
    await Promise.all([connection.setLocalDescription(), gathered])
    return connection.localDescription!.toJSON()
  }
  return { connection, channel, describe }
}
