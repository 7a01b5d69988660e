import type { ProcessMetric } from 'electron'
import { expect, test } from 'vitest'
import type { OpenPage } from './open-pages.ts'
import { processTableRow } from './process-table-row.ts'

const metric = (workingSetSize: number, peakWorkingSetSize: number) =>
  ({
    pid: 7,
    type: 'Tab',
    sandboxed: true,
    cpu: { percentCPUUsage: 3.2549 },
    memory: { workingSetSize, peakWorkingSetSize },
  }) as ProcessMetric

test("a row shows a process's identity and resource usage", () => {
  expect(processTableRow(metric(900, 1500), [])).toBe(
    '<td class="pid">7</td><td class="type">Tab</td><td class="sandboxed">true</td><td class="cpu">3.25%</td>' +
      '<td class="mem">878.91KB / 1.43MB</td><td class="info"></td>',
  )
  expect(processTableRow(metric(0, 0.5), [])).toContain('0B / 500B')
})

test.each<[Omit<OpenPage, 'pid'>, string]>([
  [{ title: 'Orvelle', address: 'http://a/' }, 'Orvelle'],
  [{ title: '', address: 'http://a/?b&c' }, 'http://a/?b&#38;c'],
  [{ title: 'Tools', address: 'devtools://x' }, 'devtools'],
  [{ title: '<img src=x onerror=alert(1)>', address: '' }, '&#60;img src=x onerror=alert(1)&#62;'],
])('the process of the page %j is called %s', (page, info) => {
  expect(processTableRow(metric(1, 1), [{ pid: 7, ...page }])).toContain(`<td class="info">${info}</td>`)
})
