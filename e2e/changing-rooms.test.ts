import type { OrvelleRecord } from '@orvelle/lib-ipc/contracts/types/rooms.ts'
import { LocalStorageKey } from '@orvelle/lib-ipc/preferences/local-storage-key.ts'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { countObjects, withHeapSnapshots } from './fixtures/heap-snapshots.ts'
import { shownWindow, xdotool } from './fixtures/meeting/desktop.ts'
import { expectBackInMainMenu, expectInRecord } from './fixtures/meeting/expectations.ts'
import type { Member } from './fixtures/meeting/member.ts'
import { sharedTeam } from './fixtures/meeting/shared-team.ts'
import { keepTrying } from './patience.ts'

const team = await sharedTeam(['Ann', 'Bob'], { env: withHeapSnapshots })
const [ann, bob] = team.members
const [garden, hall] = [await team.makeRoom('Garden'), await team.makeRoom('Hall')]

const openPages = ({ mainMenu }: Member, pattern: RegExp) =>
  mainMenu
    .context()
    .pages()
    .flatMap((page) => pattern.exec(page.url())?.[1] ?? [])

/** Keeps a page busy for a while when it is to close, as a busy machine does. */
const delayClosing = (page: Page) =>
  page.evaluate(() => {
    const keepBusy = () => {
      const end = Date.now() + 1800
      while (Date.now() < end);
    }
    addEventListener('beforeunload', keepBusy, { capture: true })
  })

/** Waits until the user is in that room and nowhere else, and every window agrees. */
async function expectIn(member: Member, room: OrvelleRecord): Promise<void> {
  const state = async () => {
    const { connectionState, session } = await member.person.do(() => services.session.inspectorState())
    return {
      connectionState,
      room: session?.orvelle.name,
      active: await member.person.do(() => services.session.getActiveOrvelleId()),
      isMainMenuShown: await member.person.do(() => services.isMainMenuShown()),
      windows: openPages(member, /proc-(gallery|[\w-]+-dialog)\//),
    }
  }
  await expect.poll(state).toEqual({
    connectionState: 'CONNECTED',
    room: room.name,
    active: room.id,
    isMainMenuShown: false,
    windows: ['gallery'],
  })
  for (const each of [team.room, garden, hall]) await expectInRecord(team, each === room ? [member.name] : [], each)
}

test.each([
  [
    'a choice in the tray in the first moment of a join, whose window is slow to close,',
    async () => {
      await ann.entryOf(team.room).click()
      await ann.application.logged('New window created name="gallery"')
      await Promise.all([ann.sessionWindow().then(delayClosing), ann.chooseInTray(garden)])
    },
  ],
  [
    'two choices at the same moment',
    async () => {
      await ann.join(team.room)
      await Promise.all([ann.chooseInTray(hall), ann.chooseInTray(hall)])
      await ann.chooseInTray(garden)
    },
  ],
  [
    'a choice during a leave',
    async () => {
      const window = await ann.join(team.room)
      await window.locator('#leave').click({ noWaitAfter: true })
      await ann.chooseInTray(garden)
    },
  ],
  [
    'a double click in the Main Menu, and on the answer to its question',
    async () => {
      await ann.join(team.room)
      await ann.person.do(() => services.frontend.goToMainMenuFromSharing())
      await ann.entryOf(garden).dblclick()
      await ann.mainMenu.getByRole('button', { name: 'Yes' }).dblclick()
    },
  ],
  [
    'ten choices in turn',
    async () => {
      await ann.join(team.room)
      for (let round = 0; round < 5; round++) {
        for (const room of [hall, garden]) {
          await ann.chooseInTray(room)
          await expect.poll(() => ann.person.do(() => services.session.getActiveOrvelleId())).toBe(room.id)
        }
      }
    },
  ],
])('%s leads into the last room', async (_name, steps) => {
  await steps()
  await expectIn(ann, garden)
  await ann.leave()
  await expectBackInMainMenu(ann)
})

test('the main process keeps no conference that was left', async () => {
  for (const room of [hall, garden]) {
    await ann.join(room)
    await ann.leave()
    await expectBackInMainMenu(ann)
  }
  await ann.join(hall)
  await expectIn(ann, hall)
  await expect.poll(() => countObjects(ann.application, 'JitsiConference')).toBe(1)
  await ann.leave()
  await expectBackInMainMenu(ann)
})

test('a room that is left for good during its call ends the call first', async () => {
  const attic = await team.makeRoom('Attic')
  await ann.join(attic)
  await ann.person.do(() => services.frontend.goToMainMenuFromSharing())
  const row = ann.mainMenu.locator('[data-orvelle-name="Attic"]')
  // The row moves away from under the pointer when the notice about the call appears above it.
  await keepTrying(async () => {
    await row.hover()
    await row.getByLabel('More Options').click({ timeout: 5000 })
  })
  await ann.mainMenu.getByRole('menuitem', { name: 'Leave' }).click()
  await ann.mainMenu.getByRole('button', { name: 'Leave', exact: true }).click()
  await row.waitFor({ state: 'detached' })
  await expectBackInMainMenu(ann)
})

test('a call that is declined leaves a session as it was, and a call link leads out of it into the call', async () => {
  await Promise.all([ann.join(team.room), bob.join(team.room)])
  await bob.leave()
  await bob.person.do(({ user, uid }) => services.cloud.requestFriend(user, uid), { user: bob.user, uid: ann.user.uid })
  await ann.person.do(
    async ({ user, uid }) => {
      await services.cloud.answerFriendRequest(user, uid, 'accepted')
      await services.mainMenu.updateLocalAppSettings({ isSharingAOT: true })
    },
    { user: ann.user, uid: bob.user.uid },
  )
  await ann.mainMenu.locator(`[data-user-name="Bob"]`).getByLabel('Call Bob').waitFor({ state: 'attached' })
  await ann.chooseInTray(garden)
  await expectIn(ann, garden)

  // The session window stays on top, and would cover the call.
  const window = await shownWindow(ann, 'Orvelle')
  await xdotool(ann, 'windowmove', window, 0, 0, 'windowsize', window, 1600, 900)
  await bob.openLink(`orvelle://call/${ann.user.uid}`)
  await ann.input.click(ann.mainMenu.getByRole('button', { name: 'Decline' }))
  await expectIn(ann, garden)
  await bob.mainMenu.getByRole('button', { name: 'OK' }).click()

  await ann.openLink(`orvelle://call/${bob.user.uid}`)
  await ann.input.dismiss('Orvelle call')
  await bob.mainMenu.getByRole('button', { name: 'Accept' }).click()
  await Promise.all([ann.meets(bob), bob.meets(ann)])
  await Promise.all([ann.leave(), bob.leave()])
  await Promise.all([ann, bob].map(expectBackInMainMenu))
})

test('the dialogs about a session follow each other after a leave, and stay away from the next room', async () => {
  await ann.mainMenu.evaluate((key) => localStorage.removeItem(key), LocalStorageKey.HIDE_FEEBACK_DIALOG)
  await ann.person.do(() =>
    services.mainMenu.updateLocalAppSettings({ numberOfUserSessions: 3, hasSeenInviteYourTeam: false }),
  )
  const isLongEnough = async () =>
    Date.now() - (await ann.person.do(() => services.session.getSessionStartTime()))!.getTime() > 11_000
  const meet = async () => {
    await Promise.all([ann.join(team.room), bob.join(team.room)])
    await ann.meets(bob)
    await expect.poll(isLongEnough).toBe(true)
  }

  await meet()
  await ann.chooseInTray(garden)
  await bob.leave()
  await expectIn(ann, garden)
  await ann.leave()

  await meet()
  await ann.leave()
  const feedback = await ann.application.page('user-feedback-dialog')
  await feedback.getByLabel('Close').click()
  const invitation = await ann.application.page('invite-your-team-dialog')
  await invitation.getByLabel('Close').click()
  await bob.leave()
  await expectBackInMainMenu(ann)
})

test('"Get Help" in the sound check ends the join', async () => {
  await ann.person.do(() => services.mainMenu.updateLocalAppSettings({ hasCompletedAvCheck: false }))
  await ann.entryOf(team.room).click()
  await (await ann.application.page('onboarding-dialog')).getByText('Get Help').click()
  await ann.application.page('user-settings-dialog')
  await ann.entryOf(team.room).waitFor()
  expect(await ann.person.do(() => services.session.getActiveOrvelleId())).toBe(null)

  await ann.entryOf(team.room).click()
  await (await ann.application.page('onboarding-dialog')).getByText('Join Orvelle').click({ noWaitAfter: true })
  await expectIn(ann, team.room)
  await ann.leave()
})
