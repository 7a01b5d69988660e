import { numericColorForId } from '@orvelle/lib-design/user-colors.ts'
import { expect, test } from 'vitest'
import { colourAt } from './fixtures/capture/coloured-window.ts'
import {
  boundsOf,
  shareWindows,
  startEventLog,
  shownWindow,
  windowsTitled,
  xdotool,
} from './fixtures/meeting/desktop.ts'
import type { Member } from './fixtures/meeting/member.ts'
import { PairWindow } from './fixtures/meeting/pair-window.ts'
import { openMeeting } from './fixtures/meeting/team.ts'

const white = 0xffffff
const hoveredGrey = 0x666666

/** 0 and 1 in turn, since only a pointer that moves is noticed. */
let moves = 0
const nudge = () => moves++ % 2

async function colourOf({ person }: Member): Promise<number> {
  return numericColorForId((await person.do(() => services.session.localColorId()))!)
}

test('toast, border, cursor and strokes appear where they belong and leave clicks and keys alone', async () => {
  const [ann, bob, cy] = (await openMeeting(['Ann', 'Bob', 'Cy'])).members
  const [annsColour, bobsColour] = [await colourOf(ann), await colourOf(bob)]
  const shared = await startEventLog(ann, '600x400+50+50')
  const { x, y } = await boundsOf(ann, shared.id)
  const seenByAnn = (left: number, top: number) => colourAt(ann.display, x + left, y + top)
  /** Of the frame round the window, which the window manager's own line separates from it. */
  const borderSeenByAnn = () => seenByAnn(-3, 200)
  const focusOf = (member: Member) => xdotool(member, 'getwindowfocus').catch(() => '')
  const bobsFocus = await focusOf(bob)
  await shareWindows(ann, shared.id)

  // Bob keeps the toast with his pointer, then mutes it in its menu. Cy's goes by itself.
  // The test's browser connection doesn't see transparent windows, so the pointer is aimed by pixels.
  async function pointInto(title: string, left: number, top: number): Promise<void> {
    const id = await shownWindow(bob, title)
    const { x, y } = await boundsOf(bob, id)
    const hover = async () => {
      await xdotool(bob, 'mousemove', x + left + nudge(), y + top)
      return colourAt(bob.display, x + left, y + top)
    }
    await expect.poll(hover).toBe(hoveredGrey)
  }
  await pointInto('Sharing Notification', 461, 27)
  expect(await focusOf(bob)).toBe(bobsFocus)
  await xdotool(bob, 'click', 1)
  await pointInto('Sharing Notification Popover', 5, 80)
  await xdotool(bob, 'click', 1)
  for (const viewer of [bob, cy]) await expect.poll(() => windowsTitled(viewer, 'Sharing Notification.*')).toEqual([])

  await expect.poll(borderSeenByAnn).toBe(annsColour)
  const [bobsView, cysView] = await Promise.all([bob, cy].map((viewer) => PairWindow.find(viewer, 'Ann - Xev')))
  await bobsView!.chooseMode('Control')
  const pointAndLook = async (look: () => Promise<number>) => (await bobsView!.moveTo(0.5, 0.5 + nudge() / 400), look())
  await expect.poll(() => pointAndLook(() => seenByAnn(307, 209)), { interval: 300 }).toBe(bobsColour)
  const [cursorX, cursorY] = await cysView!.pointAt(0.5, 0.5)
  await expect
    .poll(() => pointAndLook(() => colourAt(cy.display, cursorX + 7, cursorY + 9)), { interval: 300 })
    .toBe(bobsColour)

  await bobsView!.chooseMode('Draw')
  await bobsView!.moveTo(0.2, 0.25)
  await xdotool(bob, 'mousedown', 1)
  for (const across of [0.4, 0.6, 0.8]) await bobsView!.moveTo(across, 0.25)
  await xdotool(bob, 'mouseup', 1)
  const strokeSeen = () =>
    Promise.all([seenByAnn(300, 100), bobsView!.colourAt(0.5, 0.25), cysView!.colourAt(0.5, 0.25)])
  await expect.poll(strokeSeen).toEqual([bobsColour, bobsColour, bobsColour])

  // Drawing has sent no click, and Ann's own click and key pass through the stroke.
  await xdotool(ann, 'mousemove', x + 300, y + 100, 'click', 1, 'key', 'a')
  await expect.poll(shared.events).toEqual(['+1 at 300,100', '-1 at 300,100', '+a', '-a'])
  await expect.poll(() => seenByAnn(200, 100)).toBe(white)

  // The overlay comes along to another workspace.
  await xdotool(ann, 'set_desktop_for_window', shared.id, 1, 'set_desktop', 1)
  await expect.poll(() => xdotool(ann, 'get_desktop')).toBe('1')
  await expect.poll(borderSeenByAnn).toBe(annsColour)
  await ann.person.do((id) => services.session.stopSharingWindow(id), shared.id)
  await expect.poll(borderSeenByAnn).not.toBe(annsColour)
})
