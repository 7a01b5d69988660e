/**
 * Whether a line of a log file reports an error of the application. Chromium's own errors don't count: most are about
 * desktop services that it can do without.
 */
export const isFailureLine = (line: string): boolean => /^\[[^\]]+\] \[error\] (?!\[chromium[.\]])/.test(line)
