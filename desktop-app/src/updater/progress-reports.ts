import { shellIpc } from '@orvelle/lib-ipc/process/shell-ipc.ts'
import type { Release } from './release.ts'
import type { DownloadListener, DownloadProgress } from './update-client.ts'
import { updaterLogger as logger } from './updater-logger.ts'

/** The window and channel to which a download's progress is sent. */
export interface ProgressTarget {
  eventName: string
  webcontentsId: number
}

/** Sends a download's progress to windows. */
export class ProgressReports implements DownloadListener {
  readonly #targets = new Map<string, ProgressTarget>()

  /** Only a window in which the user waits for a download asks for its progress. */
  get isWaiting(): boolean {
    return this.#targets.size > 0
  }

  /** Adding the same target twice has no effect. */
  add(target: ProgressTarget): void {
    this.#targets.set(`${target.webcontentsId} ${target.eventName}`, target)
  }

  progress(progress: DownloadProgress): void {
    logger.info('Reporting download progress', { percent: progress.percent })
    this.#send('progress', progress, 'Failed to send download progress update. WebContents are undefined.')
  }

  downloaded(release: Release): void {
    logger.debug('Finished downloading update.')
    this.#send('downloaded', release, 'Failed to send download notification. WebContents are undefined.')
  }

  #send(kind: string, details: object, failure: string): void {
    for (const { eventName, webcontentsId } of this.#targets.values()) {
      const page = shellIpc().webContents.fromId(webcontentsId)
      if (page && !page.isDestroyed()) page.send(eventName, kind, details)
      else logger.warn(failure, { webcontentsId })
    }
  }
}
