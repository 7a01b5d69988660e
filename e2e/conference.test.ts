import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { UserProfile } from '@orvelle/lib-ipc/contracts/types/user-profile.ts'
import { startVirtualDisplay } from '@orvelle/shell/virtual-display.ts'
import { XDisplay } from '@orvelle/shell/x11/x-display.ts'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { Application } from './application.ts'
import { bundleForPage } from './fixtures/bundle-for-page.ts'
import { ColouredWindow, colourAt } from './fixtures/capture/coloured-window.ts'
import type {} from './fixtures/conference/capture-session.ts'
import { Person } from './fixtures/services/person.ts'

// The services outlive the applications for a while, so each run has its own.
const cloudPort = 22400 + 2 * Math.floor(Math.random() * 1000)
const conferencePort = cloudPort + 1
const patience = { timeout: 30_000 }
const script = await bundleForPage(`${import.meta.dirname}/fixtures/conference/capture-session.ts`)

interface Member {
  person: Person
  user: UserProfile
  /** The background process, with its session in reach. */
  background: Page
  display: XDisplay
}

/** Somebody with an account, at a machine with its own display. */
async function signUp(folder: string, name: string): Promise<Member> {
  const { display, stop } = await startVirtualDisplay()
  onTestFinished(stop)
  const env = {
    ORVELLE_LOCAL_SERVICES_FOLDER: path.join(folder, 'services'),
    ORVELLE_CONFERENCE_PORT: String(conferencePort),
  }
  const application = await Application.start({ display, folder: path.join(folder, name), cloudPort, env })
  const person = await Person.at(application)
  const background = await application.page('background-renderer')
  await background.evaluate(script)
  const user = await person.do(
    (name) => services.auth.signUpWithEmail(`${name}@example.com`, `${name} has a secret`, name),
    name,
  )
  return { person, user, background, display: await XDisplay.open(display) }
}

/** Makes a room of the first member's, with the other in it. */
async function makeRoom({ person, user }: Member, guest: Member) {
  const room = await person.do((user) => services.cloud.createOrvelle(user, 'Kitchen'), user)
  const invite = await person.do(([room, user]) => services.cloud.generateOrvelleInvite(room, user), [
    room,
    user,
  ] as const)
  await guest.person.do(([invite, user]) => services.cloud.applyOrvelleInvite(invite, user), [
    invite,
    guest.user,
  ] as const)
  return room
}

async function join({ person, user, background }: Member, room: Awaited<ReturnType<typeof makeRoom>>): Promise<string> {
  const place = await person.do(([user, room]) => services.configuration.getVideoServerConfig(user, room, 'stable'), [
    user,
    room,
  ] as const)
  return background.evaluate(([room, user, place]) => session.join(room, user, place), [room, user, place] as const)
}

const membersSeenBy =
  ({ background }: Member) =>
  () =>
    background.evaluate(() => [...session.members])

/** The colour in the middle of a display, without the little that a video changes. */
const colourSeenBy =
  ({ display }: Member) =>
  async () => {
    const colour = await colourAt(display, 400, 400)
    return [colour >> 16, (colour >> 8) & 255, colour & 255].map((part) => Math.round(part / 16))
  }

test('a member sees the windows that another one shares, also after a rejoin', async () => {
  const folder = await mkdtemp(path.join(tmpdir(), 'orvelle-conference-'))
  onTestFinished(() => rm(folder, { recursive: true, force: true, maxRetries: 5 }))
  const [ann, bob] = await Promise.all([signUp(folder, 'ann'), signUp(folder, 'bob')])
  const room = await makeRoom(ann, bob)
  const annsId = await join(ann, room)
  const shared = await ColouredWindow.open(ann.display, { x: 100, y: 100, width: 800, height: 600, color: 0x3060c0 })
  await ann.background.evaluate((id) => session.share(id), shared.id)

  for (const color of [0xc02010, 0x20a040]) {
    const bobsId = await join(bob, room)
    await expect.poll(membersSeenBy(ann), patience).toEqual([bobsId])
    await expect.poll(membersSeenBy(bob), patience).toEqual([annsId])
    await bob.background.evaluate(([sharer, id]) => session.show(sharer, id), [annsId, shared.id] as const)
    await expect.poll(colourSeenBy(bob), patience).toEqual([3, 6, 12])
    shared.fill(color)
    await expect.poll(colourSeenBy(bob), patience).not.toEqual([3, 6, 12])
    shared.fill(0x3060c0)
    await bob.background.evaluate(() => session.conference.leave())
    await expect.poll(membersSeenBy(ann), patience).toEqual([])
  }
}, 180_000)
