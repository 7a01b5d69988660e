import { mkdir } from 'node:fs/promises'
import path from 'node:path'
import { PageServer } from '../messages/page-server.ts'
import type { XDisplay } from '../x11/x-display.ts'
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

export async function startRuntime(x: XDisplay, userData: string, switches: readonly string[]): Promise<Runtime> {
  const folder = path.join(userData, 'engine')
  const server = new PageServer()
  const [port] = await Promise.all([server.listen(), mkdir(folder, { recursive: true })])
  const engine = await Engine.start({ folder, port, switches })
  current = { engine, server, x }
  return current
}
