import { installation } from '@orvelle/lib-ipc/settings/installation.ts'
import { ownCloudAddress } from '@orvelle/lib-ipc/settings/own-cloud-address.ts'
import { websitePage as pageOf } from '@orvelle/lib-ipc/settings/own-pages.ts'
import { openExternal } from './clients.ts'
import { logger } from './logger.ts'

export const websitePage = (path: string) => pageOf(path, installation().settings)

export function openLink(address: string): void {
  logger.warnIfFails('Failed to open a link', () => {
    const isOwn = address.startsWith(`${ownCloudAddress(installation().settings)}/`)
    if (!isOwn && URL.parse(address)?.protocol !== 'https:') throw new Error('Only https addresses are opened')
    return openExternal(address)
  })
}
