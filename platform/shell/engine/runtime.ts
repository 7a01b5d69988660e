import { PageServer } from '../messages/page-server.ts'
import type { XDisplay } from '../x11/x-display.ts'
import { EngineError } from './engine-error.ts'
import { Engine } from './engine.ts'
import { findChromium } from './find-chromium.mjs'
import { makeWritableFolder, profileFolder, takeOver } from './profile-folder.ts'

/** What every window needs: Chromium, the page server and the X connection. */
export interface Runtime {
  engine: Engine
  server: PageServer
  x: XDisplay
}

let current: Runtime | undefined

export function runtime(): Runtime {
  if (!current) throw new Error('This can be used only once the application is ready')
  return current
}

export function isRunning(): boolean {
  return current !== undefined
}

export async function startRuntime(
  x: XDisplay,
  userData: string,
  switches: readonly string[],
  onSpawn: () => void,
): Promise<Runtime> {
  const program = findChromium()
  if (!program) throw new EngineError('Chromium is not installed. Install it, or set ORVELLE_CHROMIUM to its path.')
  const folder = profileFolder(program, userData)
  const server = new PageServer()
  const [port] = await Promise.all([server.listen(), makeWritableFolder(folder)])
  await takeOver(folder)
  const engine = await Engine.start({ program, folder, port, switches, onSpawn })
  current = { engine, server, x }
  return current
}
