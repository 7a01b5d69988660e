import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { connect } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { findFreePort } from '@orvelle/services-common/find-free-port.ts'
import { expect, onTestFinished, test } from 'vitest'
import { TestMember } from './testing/test-member.ts'
import { placesAt } from './testing/test-server.ts'

/** Starts the process and waits for its first line of output, which reports readiness or an error. */
async function start(port: number, key: string): Promise<{ process: ChildProcess; says: string }> {
  const folder = mkdtempSync(join(tmpdir(), 'conference-'))
  writeFileSync(join(folder, 'key'), key)
  const program = fileURLToPath(new URL('./start.ts', import.meta.url))
  const child = spawn(process.execPath, [program, `--key-file=${join(folder, 'key')}`, `--port=${port}`])
  onTestFinished(async () => {
    if (child.exitCode === null && !child.signalCode) {
      child.kill('SIGKILL')
      await once(child, 'exit')
    }
    rmSync(folder, { recursive: true })
  })
  const [text] = (await Promise.race([once(child.stdout, 'data'), once(child.stderr, 'data')])) as [Buffer]
  return { process: child, says: text.toString() }
}

test('instances share one server, which outlives its starter, is replaced when killed, and ends with its last user', async () => {
  const port = await findFreePort()
  const enter = () => TestMember.join(placesAt(`127.0.0.1:${port}`, 'key')('kitchen', 'Ann'), 'kitchen')
  const first = await start(port, 'key')
  const second = await start(port, 'key')
  expect(second.says).toBe(first.says)

  first.process.stdin!.end()
  const ann = await enter()
  first.process.kill('SIGKILL')
  await ann.ended
  await expect.poll(() => enter().then(({ socket }) => socket.close(), String)).toBeUndefined()

  const bob = await enter()
  second.process.stdin!.end()
  bob.socket.close()
  expect(await once(second.process, 'exit')).toEqual([0, null])
})

test('a client that resets a refused upgrade does not end the server', async () => {
  const port = await findFreePort()
  await start(port, 'key')
  const socket = connect({ port, host: '127.0.0.1', allowHalfOpen: true })
  socket.write('GET /nowhere HTTP/1.1\r\nHost: x\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n\r\n')
  await once(socket, 'data')
  socket.resetAndDestroy()
  const ann = await TestMember.join(placesAt(`127.0.0.1:${port}`, 'key')('kitchen', 'Ann'), 'kitchen')
  ann.socket.close()
})

test('a port that belongs to somebody else is named', async () => {
  const port = await findFreePort()
  await start(port, 'key')
  expect((await start(port, 'another')).says).toContain(`port ${port} belongs to another program`)

  const [otherPort, other] = [await findFreePort(), createServer((_request, response) => response.end())]
  other.listen(otherPort, '127.0.0.1')
  onTestFinished(() => void other.close())
  expect((await start(otherPort, 'key')).says).toContain(`port ${otherPort} belongs to another program`)
})
