import { randomUUID } from 'node:crypto'
import { setTimeout as sleep } from 'node:timers/promises'
import { startServerProcess } from '@orvelle/conference/testing/server-process.ts'
import { TestMember } from '@orvelle/conference/testing/test-member.ts'
import { startTestServer } from '@orvelle/conference/testing/test-server.ts'
import { findFreePort } from '@orvelle/services-common/find-free-port.ts'
import { startVirtualDisplay } from '@orvelle/shell/virtual-display.ts'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { Application } from './application.ts'
import { joinWith, openConferenceBrowser } from './fixtures/conference/conference-browser.ts'
import type { LibraryMember } from './fixtures/conference/library-member.ts'

declare const member: LibraryMember

let server: Awaited<ReturnType<typeof startTestServer>>
let browser: Awaited<ReturnType<typeof openConferenceBrowser>>

beforeAll(async () => {
  server = await startTestServer()
  browser = await openConferenceBrowser()
})
afterAll(async () => {
  await browser?.close()
  await server?.close()
})

interface Person {
  id: string
  page: Page
}

/** A room of its own for one test. */
function openRoom(isPeerToPeer = false, { place: placeIn }: Pick<typeof server, 'place'> = server) {
  const room = randomUUID()
  return {
    room,
    async join(name: string): Promise<Person> {
      const page = await browser.openPage()
      onTestFinished(() => page.context().close())
      const place = placeIn(room, name)
      expect(await joinWith(page, place, room, isPeerToPeer)).toBe('joined')
      return { id: place.endpointId, page }
    },
  }
}

/** Waits until each member receives moving video from all the others. */
async function expectAllSeen(people: Person[]): Promise<void> {
  for (const { id, page } of people) {
    const others = people.map((person) => person.id).filter((other) => other !== id)
    await expect.poll(async () => (await page.evaluate(() => member.seen())).sort()).toEqual(others.sort())
  }
}

test('two see each other directly, three over the bridge, and two directly again', async () => {
  const { join } = openRoom(true)
  const [ann, bob] = [await join('Ann'), await join('Bob')]
  await expectAllSeen([ann, bob])
  const coloursSeenBy = ({ page }: Person) => page.evaluate(() => member.colours())
  const [seenDirectly] = await coloursSeenBy(bob)
  const carl = await join('Carl')
  await expectAllSeen([ann, bob, carl])
  const same = seenDirectly!.map((part) => expect.closeTo(part, -1) as unknown) // Each encoder rounds its own way.
  await expect.poll(() => coloursSeenBy(carl)).toEqual([same, same])

  await ann.page.evaluate(() => member.mute(true))
  await expect.poll(() => bob.page.evaluate(() => member.seen())).toEqual([carl.id])
  await ann.page.evaluate(() => member.mute(false))
  await bob.page.evaluate(() => member.replaceCamera())
  await expectAllSeen([ann, bob, carl])

  await carl.page.evaluate(() => member.leave())
  await expectAllSeen([ann, bob])

  const guest = await join('Carl again')
  await expectAllSeen([ann, bob, guest])
  for (const { page } of [ann, bob]) await page.evaluate(() => member.mute(true))
  await guest.page.evaluate(() => member.leave())
  for (const { page } of [ann, bob]) {
    await expect.poll(() => page.evaluate(() => member.isDirect)).toBe(true)
    await page.evaluate(() => member.mute(false))
  }
  await expectAllSeen([ann, bob])
})

test('a leave at any point of the negotiation logs no error, but a negotiation that fails does', async () => {
  const pages = [await browser.openPage(), await browser.openPage()] as const
  const errors: string[] = []
  const serverLog = vi.spyOn(console, 'error').mockImplementation((...words) => errors.push(words.join(' ')))
  onTestFinished(() => serverLog.mockRestore())
  for (const page of pages) {
    onTestFinished(() => page.context().close())
    page.on('console', (line) => line.type() === 'error' && errors.push(line.text()))
    page.on('pageerror', (error) => errors.push(String(error)))
  }
  const join = (page: Page, room: string) => joinWith(page, server.place(room, 'Ann'), room, true)

  for (const stayMs of [0, 10, 25, 50, 100, 150, 200, 300, 450, 700]) {
    const room = randomUUID()
    await Promise.all(pages.map((page) => join(page, room)))
    for (const page of pages) {
      await sleep(stayMs)
      await page.evaluate(() => member.leave())
    }
  }
  expect(errors).toEqual([])

  await pages[0].evaluate(`void (RTCPeerConnection.prototype.setRemoteDescription = () => Promise.reject("Refused"))`)
  await join(pages[0], randomUUID())
  await expect.poll(() => errors.join()).toContain('Refused')
})

test('members talk, get only the videos they want, and the first of them removes others', async () => {
  const { join } = openRoom()
  const [ann, bob, carl] = [await join('Ann'), await join('Bob'), await join('Carl')]
  await expectAllSeen([ann, bob, carl])
  await ann.page.evaluate((id) => member.tell(id, 'Psst'), bob.id)
  await ann.page.evaluate(() => member.say('Hello'))
  const heard = ({ page }: Person) => page.evaluate(() => member.heard.toSorted())
  await expect.poll(() => heard(bob)).toEqual([`${ann.id}: Psst`, 'Hello'].sort())
  await expect.poll(() => heard(carl)).toEqual(['Hello'])

  await ann.page.evaluate((id) => member.tell(id, 'x'.repeat(3_000_000)), bob.id)
  await expect.poll(() => bob.page.evaluate(() => member.heard.at(-1)!.length)).toBeGreaterThan(3_000_000)

  const seenByAnn = () => ann.page.evaluate(() => member.seen())
  const constraints = { [`${carl.id}-v0`]: { maxHeight: 180 } }
  const wish = { lastN: -1, defaultConstraints: { maxHeight: 0 }, constraints }
  await ann.page.evaluate((wish) => member.want(wish), wish)
  await expect.poll(seenByAnn).toEqual([carl.id])
  await ann.page.evaluate((id) => member.want({ lastN: 1, selectedEndpoints: [id], constraints: {} }), bob.id)
  await expect.poll(seenByAnn).toEqual([bob.id])

  await bob.page.evaluate((id) => member.remove(id), ann.id)
  await ann.page.evaluate((id) => member.remove(id), carl.id)
  await expect.poll(() => heard(carl)).toEqual(['Hello', 'removed'])
  expect(await heard(ann)).not.toContain('removed')
})

/** Media links fail after 30 s. After 35 s, members give up their connections, and the application joins anew. */
const standstillMs = 32_000

test('members learn that the server stands still, and see each other again afterwards', async () => {
  const paused = await startServerProcess()
  onTestFinished(() => paused.end())
  const { join } = openRoom(false, paused)
  const people = [await join('Ann'), await join('Bob')]
  await expectAllSeen(people)
  process.kill(paused.pid, 'SIGSTOP')
  await sleep(standstillMs)
  const areInterrupted = () => Promise.all(people.map(({ page }) => page.evaluate(() => member.isInterrupted)))
  expect(await areInterrupted()).toEqual([true, true])
  process.kill(paused.pid, 'SIGCONT')
  await sleep(3000) // What was under way when it stopped still arrives.
  await expectAllSeen(people)
  await expect.poll(areInterrupted).toEqual([false, false])
})

test('a bad token and a foreign room are refused', async () => {
  const page = await browser.openPage()
  const place = server.place('kitchen', 'Ann')
  const forged = { ...place, jwtToken: place.jwtToken.slice(0, -4) }
  expect(await joinWith(page, forged, 'kitchen')).toBe('connection.passwordRequired')
  expect(await joinWith(page, place, 'cellar')).toBe('conference.connectionError.notAllowed')
  await page.context().close()
})

test('a hostile member can neither deafen, mute nor flood the others, and one who vanishes is soon gone', async () => {
  const { room, join } = openRoom()
  const [ann, bob] = [await join('Ann'), await join('Bob')]
  const attacker = await TestMember.join(server.place(room, 'Carl'), room)
  const toAnn = `to="${attacker.room}/${ann.id}"`
  const badStatistics = '<json-message xmlns="http://jitsi.org/jitmeet">{"type":"stats"}</json-message>'
  const muteOrder = '<jingle xmlns="urn:xmpp:jingle:1" action="session-initiate"><startmuted video="true"/></jingle>'
  attacker.send(`<message ${toAnn} type="chat">${badStatistics}</message>`)
  attacker.send(`<iq ${toAnn} type="set" id="mute">${muteOrder}</iq>`)
  attacker.send(`<message to="${attacker.room}" type="groupchat"><body>Still there?</body></message>`)
  await expect.poll(() => ann.page.evaluate(() => member.heard)).toEqual(['Still there?'])

  const noise = `<message to="${attacker.room}" type="groupchat"><body>${'x'.repeat(60_000)}</body></message>`
  for (let count = 0; count < 1000; count++) attacker.send(noise)
  await expectAllSeen([ann, bob])
  expect(await bob.page.evaluate(() => member.heard.length)).toBeLessThan(200)

  const devTools = await bob.page.context().newCDPSession(bob.page)
  devTools.send('Page.crash').catch(() => {}) // A crashed page never replies.
  await expect.poll(() => ann.page.evaluate(() => member.seen())).toEqual([])
})

test('the application starts the server, restarts it when it is killed, and leaves none behind', async () => {
  const screen = await startVirtualDisplay()
  onTestFinished(() => screen.stop())
  const [cloudPort, conferencePort] = [await findFreePort(), await findFreePort()]
  const application = await Application.start({ ...screen, cloudPort, conferencePort })
  const isServing = () =>
    fetch(`http://127.0.0.1:${conferencePort}/av/config.js`).then(
      ({ ok }) => ok,
      () => false,
    )
  await application.printed('Local cloud ready') // It starts once the conference server has.
  expect(await isServing()).toBe(true)
  const serverId = () => parseInt(application.processes().find((line) => line.includes('conference/start.ts')) ?? '0')
  const killed = serverId()
  process.kill(killed, 'SIGKILL')
  await expect.poll(() => [0, killed].includes(serverId())).toBe(false)
  await expect.poll(isServing).toBe(true)

  await application.kill()
  await expect.poll(() => application.processes()).toEqual([])
})
