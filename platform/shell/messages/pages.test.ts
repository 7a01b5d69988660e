import { IncomingMessage, ServerResponse } from 'node:http'
import { Socket } from 'node:net'
import { expect, test } from 'vitest'
import { serveFile } from './pages.ts'

test('a page can close while its file is looked for', async () => {
  const response = new ServerResponse(new IncomingMessage(new Socket())).destroy()
  await expect(serveFile(import.meta.dirname, '/pages.ts', response)).resolves.toBe(undefined)
})
