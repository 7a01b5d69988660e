import { expect, test } from 'vitest'
import { processName } from './process-name.ts'

test.each([
  [1, 'main'],
  [2, 'devtools'],
  [3, 'mainRenderer'],
  [4, 'Orvelle'],
  [5, 'http://a/'],
  [6, ''],
])('process %i is called "%s"', (pid, name) => {
  const page = (pid: number, title: string, address = 'http://a/') => ({ pid, title, address })
  const pages = [
    page(2, 'devtools://x'),
    page(3, '', 'http://a/index.html?window.id=2'),
    page(4, 'Earlier'),
    page(4, 'Orvelle'),
    page(5, ''),
  ]
  expect(processName(pid, pages, 1)).toBe(name)
})
