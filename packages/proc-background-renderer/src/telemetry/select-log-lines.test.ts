import { reportMessage } from '@orvelle/lib-ipc/logging/error-report-client.ts'
import { localTime } from '@orvelle/lib-ipc/logging/local-time.ts'
import { range } from 'es-toolkit'
import { expect, test, vi } from 'vitest'
import { selectLogLines } from './select-log-lines.ts'

vi.mock('@orvelle/lib-ipc/logging/error-report-client.ts')

const now = Date.UTC(2026, 6, 12, 12)
const line = (message: string, ageMs = 0) => `[${localTime(new Date(now - ageMs))}] [info] ${message}`
const select = (files: Record<string, string[]>) =>
  selectLogLines(
    Object.entries(files).map(([name, lines]) => ({ path: `/logs/${name}`, lines })),
    now,
  )
const noon = { log_date: 'Sun, 12 Jul 2026 12:00:00 GMT', log_timestamp: now }

test.each([
  ['main.old.log', line('[a] b'), { message: '[a] b', status: 'info', ...noon }],
  ['renderer.log', '[2026-07-12T12:00:00Z] [WARN]  b', { message: 'b', status: 'warn', ...noon }],
  ['renderer.log', '[soon] [warning] b', { status: 'info', log_timestamp: NaN }],
  ['connection.log', '[2026-07-12T12:00:00Z] [error] b', { message: '[error] b', status: 'info', ...noon }],
  ['sharing-tab.log', '2026-07-12T12:00:00Z  Error b c', { message: 'b c', status: 'error', ...noon }],
])('%s has the line "%s"', (name, text, parsed) => {
  expect(select({ [name]: [text] })).toMatchObject([{ name, lines: [parsed] }])
})

test('old, sensitive and foreign lines stay behind, and the newest line goes first', () => {
  const kept = [line('an hour', 3_600_000), line('new')]
  const dropped = [line('older', 3_600_001), line('PassWord'), line('his eMail'), '| at stack', '['.repeat(1e6)]
  const [file] = select({ 'main.log': [...dropped, ...kept] })
  expect(file!.lines.map(({ message }) => message)).toEqual(['new', 'an hour'])
})

test('the files share 3000 lines by their size, and one without a share sends none', () => {
  const lines = (count: number) => range(count).map((index) => line(String(index)))
  const files = select({ 'chromium.log': lines(1), 'main.log': lines(2000), 'renderer.log': lines(3999) })
  expect(files.map(({ name, lines }) => [name, lines.length, lines[0]?.message])).toEqual([
    ['renderer.log', 1999, '3998'],
    ['main.log', 1000, '1999'],
    ['chromium.log', 0, undefined],
  ])
  expect(vi.mocked(reportMessage).mock.calls).toEqual([['No parser defined for filename: chromium.log']])
})
