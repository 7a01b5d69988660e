export interface FileTransferMetadata {
  transferId: string
  fileName: string
  fileSize: number
  fileType: string
  totalChunks: number
  senderName: string
  messageId: string
}
