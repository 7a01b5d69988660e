/** The file transfer parameters, which all members of a session must share. */
export const FileTransferConstants = {
  /** Bytes of file data in each chunk. */
  CHUNK_SIZE: 8192,
  /** The pause after each chunk but the last. */
  CHUNK_INTERVAL_MS: 10,
  /** Bytes; larger files and voice recordings are refused. */
  MAX_FILE_SIZE: 5_242_880,
  /** The maximum number of simultaneous transfers per sender. */
  MAX_CONCURRENT_TRANSFERS: 2,
} as const

const { CHUNK_SIZE, MAX_FILE_SIZE } = FileTransferConstants
export const chunksOfLargestFile = Math.ceil(MAX_FILE_SIZE / CHUNK_SIZE)
/** For the messages about files that are too large. */
export const maxFileMegabytes = MAX_FILE_SIZE / 1024 ** 2
