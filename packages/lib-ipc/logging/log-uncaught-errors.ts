import { describeValue } from './describe-value.ts'
import { rootLogger } from './logger.ts'
import { maskSecrets } from './mask-secrets.ts'

const logger = rootLogger.namespace('page')

interface Options {
  log?: (text: string) => void
  describe?: (error: unknown) => string
}

/** Logs what no code of this page has caught. Chromium itself only shows it in the developer tools. */
export function logUncaughtErrors({
  log = (text) => logger.error(text),
  describe = (error) => describeValue(maskSecrets(error)),
}: Options = {}): void {
  addEventListener('error', ({ error }) => {
    // Chromium reports notices in the same way, such as that a ResizeObserver needs another round. They carry no error.
    if (error) log(`Uncaught error: ${describe(error)}`)
  })
  addEventListener('unhandledrejection', ({ reason }) => log(`Unhandled promise rejection: ${describe(reason)}`))
}
