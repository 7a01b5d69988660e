import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { Readable } from 'node:stream'
import { startCompositor } from '@orvelle/shell/virtual-display.ts'
import { XDisplay } from '@orvelle/shell/x11/x-display.ts'
import { type TerminalSize, TextTerminal } from '../fixtures/capture/text-terminal.ts'
import { boundsOf, startProgram, xdotool } from '../fixtures/meeting/desktop.ts'
import type { Member } from '../fixtures/meeting/member.ts'
import { until } from '../patience.ts'

/** Opens a terminal on a VNC server of its own, and a client that shows it on the viewer's screen. */
export async function openVncTerminal(viewer: Member, size: TerminalSize, hasCompositor: boolean) {
  const folder = mkdtempSync(path.join(tmpdir(), 'vnc-'))
  const socket = path.join(folder, 'socket')
  const options = ['-geometry', '1920x1080', '-depth', '24', '-desktop', 'VNC', '-SecurityTypes', 'None']
  const endsWithUs = ['--pdeathsig', 'TERM']
  const words = [...endsWithUs, 'Xtigervnc', '-displayfd', '3', ...options, '-rfbunixpath', socket]
  const display = spawn('setpriv', words, {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  })
  const [number] = (await once(display.stdio[3] as Readable, 'data')) as [Buffer]
  const displayName = `:${String(number).trim()}`
  if (hasCompositor) {
    startCompositor(displayName)
    const x = await XDisplay.open(displayName)
    await until('a compositor on the VNC server', () => x.hasCompositor())
    x.client.terminate()
  }
  const terminal = await TextTerminal.open(displayName, size)
  const window = await startProgram(viewer, 'VNC - TigerVNC', ['xtigervncviewer', '-RemoteResize=0', socket])
  await xdotool(viewer, 'windowraise', window.id)
  function end(): void {
    window.end()
    display.kill()
    rmSync(folder, { recursive: true })
  }
  return { terminal, displayName, picture: await boundsOf(viewer, window.id), end }
}
