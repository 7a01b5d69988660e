import { mkdir } from 'node:fs/promises'
import path from 'node:path'
import { PageServer } from '../messages/page-server.ts'
import { XDisplay } from '../x11/x-display.ts'
import { Engine } from './engine.ts'

/** What windows are made of: the engine, the pages' server and the desktop. */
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

export async function startRuntime(userData: string, switches: readonly string[]): Promise<Runtime> {
  const display = process.env.DISPLAY
  if (!display) throw new Error('There is no display: the environment variable DISPLAY is not set')
  const folder = path.join(userData, 'engine')
  const server = new PageServer()
  const [port] = await Promise.all([server.listen(), mkdir(folder, { recursive: true })])
  const [engine, x] = await Promise.all([Engine.start({ folder, port, switches }), XDisplay.open(display)])
  current = { engine, server, x }
  return current
}
