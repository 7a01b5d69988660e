import { escapeHtml } from '@orvelle/lib-base/text.ts'
import type { ProcessMetric } from 'electron'
import type { OpenPage } from './open-pages.ts'

/** The cells of one process in the inspector's table, as HTML. */
export function processTableRow(process: ProcessMetric, pages: readonly OpenPage[]): string {
  const { workingSetSize, peakWorkingSetSize } = process.memory
  const cells = {
    pid: process.pid,
    type: process.type,
    sandboxed: process.sandboxed ?? false,
    cpu: `${process.cpu.percentCPUUsage.toFixed(2)}%`,
    mem: `${formatMemory(workingSetSize)} / ${formatMemory(peakWorkingSetSize)}`,
    // Titles and URLs can come from other users.
    info: escapeHtml(pageInfo(pages.findLast(({ pid }) => pid === process.pid))),
  }
  return Object.entries(cells)
    .map(([name, value]) => `<td class="${name}">${value}</td>`)
    .join('')
}

function pageInfo(page: OpenPage | undefined): string {
  if (!page) return ''
  return page.address.startsWith('devtools://') ? 'devtools' : page.title || page.address
}

function formatMemory(kilobytes: number): string {
  let size = kilobytes * 1000
  let unit = 'B'
  for (const larger of ['KB', 'MB']) {
    if (size < 1000) break
    size /= 1024
    unit = larger
  }
  return `${Number(size.toFixed(2))}${unit}`
}
