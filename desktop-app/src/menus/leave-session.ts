import { galleryClient } from '@orvelle/lib-ipc/contracts/gallery.ts'
import { HostGoneError } from '@orvelle/lib-ipc/rpc/ipc-proxy-error.ts'

/** The session window carries out the leave, and has often closed before it could answer. */
export async function leaveSession(): Promise<void> {
  try {
    await galleryClient().leave()
  } catch (error) {
    if (!(error instanceof HostGoneError)) throw error
  }
}
