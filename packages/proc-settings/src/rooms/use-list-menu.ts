import {
  ORVELLE_ACTION_EDIT_ORVELLE_ID,
  ORVELLE_ACTION_INVITE_TO_ORVELLE_ID,
  ORVELLE_ACTION_LEAVE_ORVELLE_ID,
  PROFILE_MENU_OPEN_GET_HELP_BUTTON_ID,
  PROFILE_MENU_OPEN_INVITE_OTHERS_BUTTON_ID,
  PROFILE_MENU_OPEN_QUIT_BUTTON_ID,
  PROFILE_MENU_OPEN_SETTINGS_BUTTON_ID,
  PROFILE_MENU_OPEN_SIGN_OUT_BUTTON_ID,
  PROFILE_MENU_OPEN_YOUR_ACCOUNT_BUTTON_ID,
} from '@orvelle/lib-components/element-ids.ts'
import type { ContextMenuEntry } from '@orvelle/lib-components/menu/context-menu-entry.ts'
import type { OrvelleRecord } from '@orvelle/lib-ipc/contracts/types/rooms.ts'
import { shallowRef } from 'vue'
import { logger } from '../clients.ts'
import { useNavigation } from '../stores/navigation.ts'
import { useRooms } from '../stores/rooms.ts'
import { useSession } from '../stores/session.ts'
import { useSubscriptions } from '../stores/subscriptions.ts'
import { useWelcome } from '../stores/welcome.ts'

interface Menu {
  location: { top: number; left: number }
  width: number
  entries: ContextMenuEntry[]
}

interface RoomCommands {
  copyLink(orvelle: OrvelleRecord): unknown
  askToLeave(orvelle: OrvelleRecord): unknown
}

const profileMenuWidth = 105
const roomMenuWidth = 98
/** With its distance from the button and from the window's lower edge. */
const roomMenuHeight = 138

/** The one open menu of the room list: the profile's or a room's. */
export function useListMenu({ copyLink, askToLeave }: RoomCommands) {
  const navigation = useNavigation()
  const rooms = useRooms()
  const menu = shallowRef<Menu>()

  function dismiss() {
    menu.value = undefined
    rooms.selectedOrvelleId = null
  }

  /** What the menu component calls for the chosen entry. */
  const target = {
    run(command: () => unknown) {
      dismiss()
      logger.errorIfFails('A command of the menu failed', Promise.resolve(command()))
    },
  }

  function toggleProfileMenu(event: MouseEvent) {
    const wasOpen = menu.value !== undefined
    dismiss()
    if (wasOpen) return
    const entries = [
      entry('Settings', PROFILE_MENU_OPEN_SETTINGS_BUTTON_ID, () => navigation.openUserSettings('general')),
      entry('Your Account', PROFILE_MENU_OPEN_YOUR_ACCOUNT_BUTTON_ID, () => navigation.openUserSettings('profile')),
      entry('Get Help', PROFILE_MENU_OPEN_GET_HELP_BUTTON_ID, () => navigation.openUserSettings('support')),
      entry('Invite Users', PROFILE_MENU_OPEN_INVITE_OTHERS_BUTTON_ID, () => navigation.openInviteUsers()),
    ]
    if (!useSession().activeOrvelle) {
      entries.push(
        entry('Sign Out', PROFILE_MENU_OPEN_SIGN_OUT_BUTTON_ID, () => useSubscriptions().askToSignOut()),
        entry('Product Tour', undefined, () => useWelcome().startProductTour()),
        { ...entry('Quit', PROFILE_MENU_OPEN_QUIT_BUTTON_ID, () => navigation.quitApp()), warn: true },
      )
    }
    const { bottom, right } = boundsOfButton(event)
    const location = { top: bottom, left: Math.max(8, right + 10 - profileMenuWidth) }
    menu.value = { location, width: profileMenuWidth, entries }
  }

  function toggleRoomMenu(orvelle: OrvelleRecord, event: MouseEvent) {
    if (menu.value && rooms.selectedOrvelleId === orvelle.id) return dismiss()
    rooms.selectedOrvelleId = orvelle.id
    const edit = () => {
      rooms.selectedOrvelleId = orvelle.id
      return navigation.gotoEditOrvelleView()
    }
    const entries = [
      entry('Copy Link', ORVELLE_ACTION_INVITE_TO_ORVELLE_ID, () => copyLink(orvelle)),
      entry('Invite Others', ORVELLE_ACTION_INVITE_TO_ORVELLE_ID, () => rooms.openInviteDialog(orvelle)),
      entry('Edit', ORVELLE_ACTION_EDIT_ORVELLE_ID, edit),
      entry('Leave', ORVELLE_ACTION_LEAVE_ORVELLE_ID, () => askToLeave(orvelle)),
    ]
    const { bottom, right } = boundsOfButton(event)
    const location = { top: Math.min(bottom, innerHeight - roomMenuHeight), left: right - roomMenuWidth - 11 }
    menu.value = { location, width: roomMenuWidth, entries }
  }

  return { menu, target, dismiss, toggleProfileMenu, toggleRoomMenu }
}

function entry(name: string, id: string | undefined, command: () => unknown): ContextMenuEntry {
  return { name, id, onClick: { exec: 'run', args: command } }
}

const boundsOfButton = ({ currentTarget }: MouseEvent) => (currentTarget as HTMLElement).getBoundingClientRect()
