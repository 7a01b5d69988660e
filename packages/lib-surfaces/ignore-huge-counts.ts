/** No grid has more rows or columns. */
const maxCount = 1000
/** Repeat a character, insert and delete lines, scroll up and down, and move by tab stops. */
const countedCommands = ['b', 'L', 'M', 'S', 'T', 'I', 'Z']

interface Parser {
  registerCsiHandler(command: { final: string }, handler: (params: (number | number[])[]) => boolean): unknown
}

/** A terminal emulator carries these commands out one step at a time, so a dozen characters could stop it for hours. */
export function ignoreHugeCounts(parser: Parser): void {
  for (const final of countedCommands) parser.registerCsiHandler({ final }, ([count]) => Number(count) > maxCount)
}
