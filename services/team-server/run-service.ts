import { spawn } from 'node:child_process'
import { once } from 'node:events'
import path from 'node:path'
import { log, logLinesOf } from './log.ts'

const shortestPauseMs = 1000
const longestPauseMs = 60_000

/**
 * Starts a service and resolves once it is ready; from then on it is started again whenever it ends. It ends by itself
 * with this process, which holds its standard input.
 */
export async function runService(name: 'cloud' | 'conference', options: Record<string, string | number | undefined>) {
  const program = path.join(import.meta.dirname, '..', name, 'start.ts')
  const args = Object.entries(options).flatMap(([option, value]) => (value ? [`--${option}=${value}`] : []))
  const start = () => {
    const service = spawn(process.execPath, [program, ...args])
    logLinesOf(service.stdout, console.log)
    logLinesOf(service.stderr, console.error)
    return service
  }
  /** What ends again and again, as with a full disk, starts ever more rarely. */
  const keepRunning = (service: ReturnType<typeof start>, nextPauseMs = shortestPauseMs) => {
    const startedAt = performance.now()
    service.once('exit', (code, signal) => {
      const hasLasted = performance.now() - startedAt > longestPauseMs
      const pauseMs = hasLasted ? shortestPauseMs : nextPauseMs
      const reason = signal ? `was killed by ${signal}` : `has ended with code ${code}`
      log(`The ${name} service ${reason}. It starts again in ${pauseMs / 1000} s.`)
      setTimeout(() => keepRunning(start(), Math.min(2 * pauseMs, longestPauseMs)), pauseMs)
    })
  }

  const first = start()
  const isReady = await Promise.race([
    once(first.stdout, 'data').then(() => true),
    once(first, 'exit').then(() => false),
  ])
  if (!isReady) throw new Error(`its ${name} service did not start`)
  keepRunning(first)
}
