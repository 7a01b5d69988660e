import { messageOf } from '@orvelle/lib-base/is-error.ts'
import type { LogProcessor, LogRecord } from './log-record.ts'
import { rootLogger } from './logger.ts'

interface UploadService {
  uploadLog(...records: LogRecord[]): Promise<void>
}

const ownNamespace = 'tolvane-ipc-client'

/** Hands records to the background process without waiting for its answer. Those of one task share a message. */
export class IpcLogUploader implements LogProcessor {
  readonly #connect: () => UploadService
  readonly #logger: typeof rootLogger
  readonly #waiting: LogRecord[] = []
  #service: UploadService | undefined

  /** `connect` throws while the background process can't be found; the next record then tries again. */
  constructor(connect: () => UploadService, logger = rootLogger) {
    this.#connect = connect
    this.#logger = logger.namespace(ownNamespace)
  }

  processLog(record: LogRecord): void {
    // The uploader's own errors stay in the log file: uploading them would fail too and cause a loop.
    if (record.owner.includes(ownNamespace)) return
    if (this.#waiting.push(record) === 1) queueMicrotask(() => this.#send(this.#waiting.splice(0)))
  }

  #send(records: LogRecord[]): void {
    try {
      this.#service ??= this.#connect()
      this.#service.uploadLog(...records).catch(() => undefined) // They are in the log file anyway.
    } catch (error) {
      this.#logger.error('Failed to send log message over IPC', {
        failedLogMessage: records[0]?.message,
        errorMessage: messageOf(error),
      })
    }
  }
}
