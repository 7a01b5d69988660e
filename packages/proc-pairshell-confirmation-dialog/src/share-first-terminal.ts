import { frontendControllerClient } from '@orvelle/lib-ipc/contracts/frontend-controller.ts'
import { galleryClient } from '@orvelle/lib-ipc/contracts/gallery.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import { LocalStorageKey } from '@orvelle/lib-ipc/preferences/local-storage-key.ts'

const logger = rootLogger.namespace('pairshell-confirmation')

/** Remembers the user's consent, applies their choice before there is a shell to type into, and shares one. */
export async function shareFirstTerminal(allowsRemoteControl: boolean): Promise<void> {
  localStorage.setItem(LocalStorageKey.DATE_OF_FIRST_SHARED_PAIRSHELL, new Date().toISOString())
  // A client keeps the first value that it has read, and the setting may have changed while the dialog was open.
  const gallery = galleryClient()
  if ((await gallery.remoteControlEnabled) !== allowsRemoteControl) {
    logger.info('Toggling remote control', { enabled: allowsRemoteControl })
    await gallery.toggleRemoteControl()
  }
  await gallery.createPairshell()
  await frontendControllerClient().closeDialog()
}
