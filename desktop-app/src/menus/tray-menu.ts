import { frontendControllerClient } from '@orvelle/lib-ipc/contracts/frontend-controller.ts'
import { galleryClient } from '@orvelle/lib-ipc/contracts/gallery.ts'
import { orvelleCollectionClient } from '@orvelle/lib-ipc/contracts/orvelle-collection.ts'
import { sessionApiClient } from '@orvelle/lib-ipc/contracts/session-api.ts'
import { settingsClient } from '@orvelle/lib-ipc/contracts/settings.ts'
import type { OrvelleRecord } from '@orvelle/lib-ipc/contracts/types/rooms.ts'
import { platform } from '@orvelle/lib-ipc/process/platform.ts'
import { askToQuit } from '../ask-to-quit.ts'
import { displayItems } from './display-items.ts'
import { leaveSession } from './leave-session.ts'
import type { MenuFacts } from './menu-facts.ts'
import { menuItem, type MenuTemplate, separator } from './menu-item.ts'

const quitItem = menuItem('Quit Orvelle', askToQuit)
const helpItem = menuItem('Get Help', () => frontendControllerClient().openUserSettingsDialog('support'))
const settingsItem = menuItem('User Settings', () => frontendControllerClient().openUserSettingsDialog('general'))

export function trayMenu(facts: MenuFacts): MenuTemplate {
  if (facts.isInSession) return sessionMenu(facts)
  return facts.isLoggedIn ? loggedInMenu(facts) : [quitItem]
}

/**
 * The menu is rebuilt only when this key changes, because it may be open. During a session the rooms are not part of
 * the key, so the menu keeps those from the session's start.
 */
export function trayMenuKey({ isLoggedIn, isInSession, recentOrvelles, displays, currentDisplay }: MenuFacts): string {
  if (!isInSession && !isLoggedIn) return ''
  const rooms = isInSession ? 'in session' : recentOrvelles.map(({ id, name }) => [id, name])
  return JSON.stringify([rooms, displays, currentDisplay])
}

function loggedInMenu(facts: MenuFacts): MenuTemplate {
  const rooms = facts.recentOrvelles.map((orvelle) =>
    menuItem(
      orvelle.name,
      () => settingsClient().joinOrvelle({ orvelle, sessionStartedBy: 'start-session-from-menubar' }),
      { failure: 'Failed to join a recent Orvelle' },
    ),
  )
  return [
    ...(rooms.length > 0 ? [{ label: 'Join Recent Orvelle', submenu: rooms }, separator] : []),
    menuItem('Create New Orvelle', () => frontendControllerClient().openCreateOrvelleSheet()),
    separator,
    displayMenu(facts),
    helpItem,
    separator,
    settingsItem,
    separator,
    quitItem,
  ]
}

function sessionMenu(facts: MenuFacts): MenuTemplate {
  return [
    menuItem('Copy Invite', copyInvite),
    {
      label: 'Join Another Orvelle',
      submenu: facts.recentOrvelles.map((orvelle) =>
        menuItem(orvelle.name, () => switchTo(orvelle), { failure: 'Failed to switch session' }),
      ),
    },
    displayMenu(facts),
    menuItem('Leave Orvelle', leaveSession),
    separator,
    helpItem,
    settingsItem,
    separator,
    { ...quitItem, enabled: false },
  ]
}

const displayMenu = (facts: MenuFacts) => ({
  label: 'Display',
  submenu: displayItems(facts),
  visible: platform.isWindows(),
})

async function copyInvite(): Promise<void> {
  const orvelle = await galleryClient().getActiveOrvelle()
  if (orvelle) await settingsClient().generateAndCopyInviteLink(orvelle)
}

async function switchTo(orvelle: OrvelleRecord): Promise<void> {
  const mainMenu = settingsClient()
  const [profile, settings] = await Promise.all([mainMenu.getUserProfile(), mainMenu.getLocalAppSettings()])
  if (!profile || !settings) return
  await orvelleCollectionClient().setMostRecentlyUsedOrvelle(orvelle.id)
  await sessionApiClient().switchSession(profile, orvelle, settings, 'switch-session-from-menubar')
}
