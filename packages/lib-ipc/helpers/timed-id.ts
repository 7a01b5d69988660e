/** The prefix, the time in milliseconds and up to nine random letters and digits, such as "file_1700000000000_k3x". */
export const timedId = (prefix: string, separator: '-' | '_' = '-'): string =>
  [prefix, Date.now(), Math.random().toString(36).slice(2, 11)].join(separator)
