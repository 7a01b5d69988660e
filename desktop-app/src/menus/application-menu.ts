import { frontendControllerClient } from '@orvelle/lib-ipc/contracts/frontend-controller.ts'
import { galleryClient } from '@orvelle/lib-ipc/contracts/gallery.ts'
import { settingsClient } from '@orvelle/lib-ipc/contracts/settings.ts'
import { type ShortcutName, shortcuts } from '@orvelle/lib-ipc/helpers/shortcuts.ts'
import { displayItems } from './display-items.ts'
import { leaveSession } from './leave-session.ts'
import type { MenuFacts } from './menu-facts.ts'
import { menuItem, type MenuTemplate, separator } from './menu-item.ts'

export interface ApplicationMenuView {
  /** Whether the menu has the session's items, which it does once the conferences are joined. */
  showsSession: boolean
  hasShortcuts: boolean
}

type Entry = [label: string, onClick: () => Promise<unknown>, accelerator: string] | typeof separator

const keysOf = (name: ShortcutName) => shortcuts[name].join('+')

const mainEntries: Entry[] = [
  ['Create Orvelle', () => settingsClient().showSheet('create-orvelle'), keysOf('NewSession')],
  ['Join Orvelle', () => settingsClient().showSheet('join-orvelle'), keysOf('JoinSession')],
]

/** In a session its accelerator belongs to "Invite Participants". */
const inviteTeam: Entry = ['Invite Your Team', () => settingsClient().openInviteUsers(), keysOf('InviteTeam')]

const sessionEntries: Entry[] = [
  ['Toggle Microphone', () => galleryClient().toggleAudio(), keysOf('ToggleMic')],
  ['Toggle Video', () => galleryClient().toggleVideo(), keysOf('ToggleVideo')],
  ['Toggle Screen Sharing', () => galleryClient().toggleStream(), keysOf('ToggleScreen')],
  ['Select Screen Region to Share', () => galleryClient().createShareBox(), keysOf('NewScreenRegion')],
  ['Share Terminal', () => galleryClient().shareNewPairshell(), keysOf('SharePairshell')],
  ['Toggle Remote Control', () => galleryClient().toggleRemoteControl(), keysOf('ToggleRemoteControl')],
  ['Toggle Chat', () => galleryClient().toggleChat(), keysOf('ToggleChat')],
  separator,
  // An item has only one accelerator, so this one is listed twice: with and without Shift.
  ['Next Video Layout', () => galleryClient().cycleViewForward(), 'CommandOrControl+Plus'],
  ['Next Video Layout', () => galleryClient().cycleViewForward(), 'CommandOrControl+='],
  ['Previous Video Layout', () => galleryClient().cycleViewBackward(), 'CommandOrControl+-'],
  ['Toggle always on top', toggleAlwaysOnTop, 'CommandOrControl+^'],
  separator,
  ['Invite Participants', () => galleryClient().openInviteDialog(), keysOf('InviteParticipants')],
  ['Leave', leaveSession, keysOf('LeaveSession')],
]

const userSettings: Entry = ['User Settings', () => settingsClient().openUserSettings(), keysOf('OpenSettings')]

/** The menu that gives every window of the application its accelerators. */
export function applicationMenu(facts: MenuFacts, { showsSession, hasShortcuts }: ApplicationMenuView): MenuTemplate {
  const items = (entries: Entry[]): MenuTemplate =>
    entries.map((entry) => {
      if (!Array.isArray(entry)) return entry
      const [label, onClick, accelerator] = entry
      return menuItem(label, onClick, hasShortcuts ? { accelerator } : {})
    })
  const standardMenus: MenuTemplate = [{ role: 'fileMenu' }, { role: 'editMenu' }]
  if (!facts.isLoggedIn) return [{ label: 'Orvelle', submenu: [{ role: 'about' }, { role: 'quit' }] }, ...standardMenus]

  const submenu: MenuTemplate = [
    { role: 'about' },
    separator,
    ...items(showsSession ? mainEntries : [...mainEntries, inviteTeam]),
    separator,
    ...items(showsSession ? [...sessionEntries, userSettings] : [userSettings]),
    separator,
    { role: 'quit' },
  ]
  return [{ label: 'Orvelle', submenu }, ...standardMenus, { label: 'Display', submenu: displayItems(facts) }]
}

async function toggleAlwaysOnTop(): Promise<void> {
  await settingsClient().toggleUserSetting('isSharingAOT')
  const controller = frontendControllerClient()
  await controller.closeDialog()
  await controller.toggleSharingAlwaysOnTop()
}
