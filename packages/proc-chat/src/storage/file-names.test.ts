import { expect, test } from 'vitest'
import { attachmentFileName, sanitizePathComponent } from './file-names.ts'

test.each([
  ['Team Room #1', 'Team_Room_1'],
  ['../etc/passwd', 'etc_passwd'],
  ['a..b', 'a_b'],
  ['...', '.'],
  ['..', 'default'],
  ['x'.repeat(150), 'x'.repeat(100)],
])('the path component %j', (text, name) => expect(sanitizePathComponent(text)).toBe(name))

test.each([
  ['my report (final).PDF', 'my_report_final.PDF'],
  ['archive.tar.gz', 'archive.tar.gz'],
  ['.bashrc', '.bashrc'],
  ['file.', 'file.'],
  ['résumé.docx', 'r_sum.docx'],
  ['###.txt', '.txt'],
  ['a.t x/t', 'a.txt'],
  ['', 'file'],
])('the file name %j', (name, saved) => expect(attachmentFileName('day', '../f', name)).toBe(`day_f_${saved}`))

test('a long name is cut in its stem', () => {
  const name = attachmentFileName('2026-07-12', 'i'.repeat(100), `${'n'.repeat(300)}.txt`, 2)
  expect([name.length, name.slice(-7)]).toEqual([143, 'n_2.txt'])
})
