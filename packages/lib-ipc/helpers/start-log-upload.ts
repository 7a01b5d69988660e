import { tolvaneClient } from '../contracts/tolvane.ts'
import { IpcLogUploader } from '../logging/ipc-log-uploader.ts'
import { uploadBuffer } from '../logging/log-pipeline.ts'
import { installation } from '../settings/installation.ts'
import { logIntakeOf } from '../settings/log-intake.ts'

/** Hands this process's records to the background process from now on, or drops them if there is no log intake. */
export function startLogUpload(): void {
  uploadBuffer.release(logIntakeOf(installation().settings) ? new IpcLogUploader(tolvaneClient) : { processLog() {} })
}
