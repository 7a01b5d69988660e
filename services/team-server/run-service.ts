import { spawn } from 'node:child_process'
import { once } from 'node:events'
import path from 'node:path'
import { CrashPause } from '@orvelle/lib-base/crash-pause.ts'
import { log, logLinesOf } from './log.ts'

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
  const pause = new CrashPause()
  const keepRunning = (service: ReturnType<typeof start>) => {
    service.once('exit', (code, signal) => {
      const pauseMs = pause.afterCrash()
      const reason = signal ? `was killed by ${signal}` : `has ended with code ${code}`
      log(`The ${name} service ${reason}. It starts again in ${pauseMs / 1000} s.`)
      setTimeout(() => keepRunning(start()), pauseMs)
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
