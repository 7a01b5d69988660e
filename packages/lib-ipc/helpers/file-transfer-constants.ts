/** What the members of a session agree on when they send files to each other. */
export const FileTransferConstants = {
  /** Bytes of file data in each chunk. */
  CHUNK_SIZE: 8192,
  /** The pause after each chunk but the last. */
  CHUNK_INTERVAL_MS: 10,
  /** Bytes; larger files and voice recordings are refused. */
  MAX_FILE_SIZE: 5_242_880,
  /** At most so many sends at once by one sender. */
  MAX_CONCURRENT_TRANSFERS: 2,
} as const
