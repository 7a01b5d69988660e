import { randomUUID } from 'node:crypto'
import { setImmediate as turn } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { startTestCloud } from '../testing/test-cloud.ts'
import type { PresenceView } from './presence-view.ts'

test("in a company's room, what changes in quick succession reaches everybody together", async () => {
  const { documents, realtime } = (await startTestCloud()).cloud
  const [ann = '', ...others] = Array.from({ length: 150 }, (_, place) => `person-${place}`)
  for (const uid of [ann, ...others]) documents.put(`users/${uid}`, { uid })
  const room = { id: randomUUID(), name: 'All', creator: ann, ephemeral: false }
  documents.put(`orvelles/${room.id}`, { ...room, members: [ann, ...others] })
  await turn()

  let versions = 0
  documents.watch(`user-presence/${ann}`, () => versions++)
  for (const uid of others) {
    realtime.set(`users-online/${uid}/laptop`, { online: true })
    await turn()
  }
  documents.put(`orvelles/${room.id}`, { ...room, members: [ann, ...others.slice(1)] })
  const statuses = () => {
    const { friends } = documents.get(`user-presence/${ann}`)!.data as unknown as PresenceView
    return Object.values(friends).map(({ status }) => status)
  }
  await expect.poll(statuses, { timeout: 10_000 }).toEqual(others.slice(1).map(() => 'available'))
  expect(versions).toBeLessThan(10)
})
