import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { expect, test } from 'vitest'
import { ChromiumLogTail } from './chromium-log-tail.ts'

test('waits for the file, then logs each complete line once', async () => {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'orvelle-tail-'))
  const file = path.join(folder, 'chromium.log')
  const messages: string[] = []
  const tail = new ChromiumLogTail(file, { processLog: ({ message }) => messages.push(message) })
  const ended = tail.start()
  const line = (text: string) => `[1:2/3.4:INFO:x.cc(5)] ${text}\n`
  const [firstHalf, secondHalf] = [Buffer.from(line('zwölf')).subarray(0, 26), Buffer.from(line('zwölf')).subarray(26)]

  fs.writeFileSync(file, line('one') + line('two'))
  fs.appendFileSync(file, firstHalf)
  await expect.poll(() => messages).toEqual(['one', 'two'])
  fs.appendFileSync(file, secondHalf)
  await expect.poll(() => messages).toEqual(['one', 'two', 'zwölf'])

  tail.stop()
  await ended
  fs.rmSync(folder, { recursive: true })
})
