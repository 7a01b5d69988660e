import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { fileURLToPath } from 'node:url'
import { findFreePort } from '@orvelle/services-common/find-free-port.ts'
import { placesAt } from './test-server.ts'

/** Starts a conference server in a process of its own. */
export async function startServerProcess() {
  const folder = mkdtempSync(path.join(tmpdir(), 'conference-'))
  const keyFile = path.join(folder, 'conference.key')
  writeFileSync(keyFile, 'key')
  const port = await findFreePort()
  const program = fileURLToPath(new URL('../start.ts', import.meta.url))
  const server = spawn(process.execPath, [program, `--key-file=${keyFile}`, `--port=${port}`], {
    stdio: ['pipe', 'pipe', 'inherit'],
  })
  await once(server.stdout, 'data')
  return {
    place: placesAt(`127.0.0.1:${port}`, 'key'),
    pid: server.pid!,
    async end(): Promise<void> {
      server.kill('SIGKILL')
      await once(server, 'exit')
      rmSync(folder, { recursive: true })
    },
  }
}
