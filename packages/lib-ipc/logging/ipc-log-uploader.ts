import type { LogProcessor, LogRecord } from './log-record.ts'
import type { Logger } from './logger.ts'

interface UploadService {
  uploadLog(record: LogRecord): Promise<unknown>
}

const ownNamespace = 'tolvane-ipc-client'

/** Hands records to the background process, which uploads them, and doesn't wait for the answer. */
export class IpcLogUploader implements LogProcessor {
  readonly #connect: () => UploadService
  readonly #logger: Logger
  #service: UploadService | undefined

  /** `connect` throws while the background process can't be found; the next record then tries again. */
  constructor(connect: () => UploadService, logger: Logger) {
    this.#connect = connect
    this.#logger = logger.namespace(ownNamespace)
  }

  processLog(record: LogRecord): void {
    // Its own complaints stay in the log file: to upload them would fail too, and complain again.
    if (record.owner.includes(ownNamespace)) return
    try {
      this.#service ??= this.#connect()
      this.#service.uploadLog(record).catch(() => undefined)
    } catch (error) {
      this.#logger.error('Failed to send log message over IPC', {
        failedLogMessage: record.message,
        errorMessage: error instanceof Error ? error.message : String(error),
      })
    }
  }
}
