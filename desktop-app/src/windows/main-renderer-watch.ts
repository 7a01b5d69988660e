import { mainClient } from '@orvelle/lib-ipc/contracts/main.ts'
import { ErrorCode } from '@orvelle/lib-ipc/helpers/error-code.ts'
import { reportMessage } from '@orvelle/lib-ipc/logging/error-report-client.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import { getWebContentsRegistry } from '@orvelle/lib-ipc/rpc/web-contents-registry.ts'
import { isQuitting } from '../is-quitting.ts'

const logger = rootLogger.namespace('main-renderer-watch')
const checkIntervalMs = 5000

/** Checks periodically that the background process responds, and reports when it doesn't. */
export class MainRendererWatch {
  #client?: ReturnType<typeof mainClient>
  #isReported = false

  start(): void {
    setInterval(() => void this.#check(), checkIntervalMs).unref()
  }

  async #check(): Promise<void> {
    // The background process registers its name some time after its page has loaded.
    if (!this.#client && getWebContentsRegistry().get('main') === undefined) return
    try {
      this.#client ??= mainClient()
      await this.#client.healthCheck()
    } catch {
      if (isQuitting()) return // The quit has closed its window.
      logger.error('Main renderer is unresponsive')
      if (!this.#isReported) reportMessage(`${ErrorCode.MAIN_RENDERER_UNRESPONSIVE}: Main renderer is unresponsive`)
      this.#isReported = true
    }
  }
}
