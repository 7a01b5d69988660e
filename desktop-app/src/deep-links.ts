import { setTimeout as sleep } from 'node:timers/promises'
import { settingsClient } from '@orvelle/lib-ipc/contracts/settings.ts'
import { findLink, linkSchemes, withoutToken } from '@orvelle/lib-ipc/links/link-text.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import { getWebContentsRegistry } from '@orvelle/lib-ipc/rpc/web-contents-registry.ts'
import { app } from '@orvelle/shell/electron.ts'
import { isQuitting } from './is-quitting.ts'
import { showApplication } from './show-application.ts'

const logger = rootLogger.namespace('url-scheme')
const lookUpIntervalMs = 500

const hasMainMenu = () => getWebContentsRegistry().get('settings') !== undefined

/** Forwards links to the Main Menu: those on this or a second instance's command line, and those from the system. */
export function handleDeepLinks(): void {
  const ownLink = findLink(process.argv)
  if (ownLink) routeDeepLink(ownLink)

  app.on('second-instance', (event, argv) => {
    // A start during the quit means that the user wants the application to run again.
    if (isQuitting()) return app.relaunch({ args: argv.slice(1) })
    const link = findLink(argv)
    if (link) {
      logger.info('Received a URL to handle from another Orvelle instance', { customUrl: withoutToken(link) })
    } else {
      logger.info('Another app instance started and exited. Bringing this one to foreground.')
    }
    // An application that is still starting shows itself anyway.
    if (hasMainMenu()) void showApplication(logger)
    if (link) routeDeepLink(link, event)
  })

  for (const scheme of linkSchemes) {
    app.removeAsDefaultProtocolClient(scheme)
    if (!app.setAsDefaultProtocolClient(scheme)) logger.warn('Failed to register the URL scheme', { scheme })
  }
  app.on('open-url', (event, url) => routeDeepLink(url, event))
}

/** Delivers a link once the Main Menu exists, without a time limit. */
function routeDeepLink(url: string, event?: { preventDefault(): void }): void {
  logger.info('Handling custom url', { url: withoutToken(url) })
  event?.preventDefault()
  void deliver(url).catch((error: unknown) => {
    logger.report('Failed to deliver a custom url', error)
  })
}

async function deliver(url: string): Promise<void> {
  let isThere: boolean
  do {
    isThere = hasMainMenu()
    await sleep(lookUpIntervalMs)
  } while (!isThere)
  await settingsClient().handleAppURL({ url })
}
