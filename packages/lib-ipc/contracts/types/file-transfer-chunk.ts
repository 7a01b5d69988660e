import type { FileTransferMetadata } from './file-transfer-metadata.ts'

/** Describes one chunk; its bytes travel beside it. */
export interface FileTransferChunk extends FileTransferMetadata {
  chunkIndex: number
  isLastChunk: boolean
  senderId: string
}
