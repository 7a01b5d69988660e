/**
 * Whether a line of a log file reports an error of the application. Chromium's own errors don't count: they are about
 * its internals, such as the order in which its processes end, and it carries on.
 */
export const isFailureLine = (line: string): boolean => /^\[[^\]]+\] \[error\] (?!\[chromium[.\]])/.test(line)
