import { installation } from '../helpers/installation.ts'
import { logIntakeOf } from '../settings/log-intake.ts'
import { IpcLogUploader } from './ipc-log-uploader.ts'
import { uploadBuffer } from './log-pipeline.ts'

/** Hands this process's records to the background process from now on, or drops them if there is no log intake. */
export function startLogUpload(): void {
  uploadBuffer.release(logIntakeOf(installation().settings) ? new IpcLogUploader() : { processLog() {} })
}
