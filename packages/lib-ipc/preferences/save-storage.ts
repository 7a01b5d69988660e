import { pageChannel } from '../process/page-channel.ts'

/** The main process serves this channel to the background window only. */
export const saveStorageChannel = 'orvelle.save-storage'

/** Puts what all pages have stored on the disk. Chromium alone does so up to a minute later, which may be too late. */
export const saveStorage = (): void => pageChannel()?.send(saveStorageChannel)
