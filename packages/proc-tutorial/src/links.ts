import { installation } from '@orvelle/lib-ipc/settings/installation.ts'
import { shell } from './clients.ts'
import { logger } from './logger.ts'

export const websitePage = (path: string) => installation().settings.websiteUrl.replace(/\/$/, '') + path

export function openLink(address: string): void {
  logger.warnIfFails('Failed to open a link', () => {
    if (URL.parse(address)?.protocol !== 'https:') throw new Error('Only https addresses are opened')
    return shell().openExternal(address)
  })
}
