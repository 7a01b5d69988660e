import path from 'node:path'
import { appUpdater } from '@orvelle/lib-ipc/contracts/app-updater.ts'
import { ORVELLE_VERSION, RELEASE_CHANNEL } from '@orvelle/lib-ipc/process/build-environment.ts'
import { registerProxy } from '@orvelle/lib-ipc/rpc/register-proxy.ts'
import { installation } from '@orvelle/lib-ipc/settings/installation.ts'
import { keepThisVersion } from '@orvelle/shell/app/installed-version.ts'
import { app } from '@orvelle/shell/electron.ts'
import { askToRestart } from '../ask-to-quit.ts'
import { AppUpdater } from './app-updater.ts'
import { UpdateClient } from './update-client.ts'
import { readUpdaterConfig } from './updater-config.ts'

/** Registers the update service. Nothing is checked or downloaded until a page requests it. */
export function startUpdater(): void {
  const config = readUpdaterConfig()
  const client = new UpdateClient({
    feed: `${config.updateServerUrl}/${RELEASE_CHANNEL}.json`,
    publisherKey: installation().settings.updatePublisherKey,
    folder: path.join(app.getPath('userData'), 'update'),
  })
  const version = { version: ORVELLE_VERSION, isPackaged: app.isPackaged }
  registerProxy(appUpdater, new AppUpdater(config, client, { ...version, restart: askToRestart, keepThisVersion }))
}
