import { spawn } from 'node:child_process'
import { readFileSync } from 'node:fs'
import path from 'node:path'
import { localCloud } from '@orvelle/cloud/local-cloud.ts'
import { findServer } from '@orvelle/conference/find-server.ts'
import type { InstallationSettings } from '@orvelle/lib-ipc/settings/installation-settings.ts'
import { app } from '@orvelle/shell/electron.ts'
import { withoutOpenFiles } from '@orvelle/shell/system/without-open-files.ts'

const retryDelayMs = 5000
const firstStartRetryMs = 60_000

/** Starts the local services, or joins those that another instance has started. */
export function startLocalServices(settings: InstallationSettings): void {
  const { cloudPort, conferencePort, conferenceUrl, localServicesFolder } = settings
  if (settings.serverUrl) return void checkTeamServer(settings.serverUrl)
  if (cloudPort === 0) return // A team's own cloud project also provides the conference server.
  const folder = localServicesFolder || path.join(app.getPath('appData'), app.getName(), 'services')
  const conference = conferenceUrl || `http://127.0.0.1:${conferencePort}`
  const findCloud = async () => {
    const { find, readyLine } = localCloud(folder, cloudPort)
    const running = await find()
    // As the service would: the console is quiet, and its log mustn't hold the key to the mails.
    if (running) process.stdout.write(`${readyLine}\n`)
    return running
  }
  void keepService(findCloud, 'cloud', `--folder=${folder}`, `--port=${cloudPort}`, `--conference=${conference}`)
  if (conferenceUrl || conferencePort === 0) return
  const keyFile = path.join(folder, 'conference.key')
  const findConference = async () => findServer(conferencePort, readFileSync(keyFile, 'utf8').trim())
  void keepService(findConference, 'conference', `--key-file=${keyFile}`, `--port=${conferencePort}`)
}

type Find = () => Promise<{ ended: Promise<void> } | undefined>

/**
 * Starts a service once no other instance runs it. The service would wait for the other one too, but its process takes
 * half a second of processor time to start.
 */
async function keepService(find: Find, name: string, ...options: string[]): Promise<void> {
  const running = await find().catch(() => undefined) // The service itself reports what is in its way.
  await running?.ended
  startService(name, options)
}

/** The windows only learn that the network has failed; this says why. */
async function checkTeamServer(serverUrl: string): Promise<void> {
  try {
    const answer = await fetch(new URL('/google/v2/index.html', serverUrl))
    if (!answer.ok) throw new Error(`it answers with status ${answer.status}, so it may be no Orvelle server`)
  } catch (error) {
    const { message } = ((error as Error).cause ?? error) as Error
    console.error(`The team server at ${serverUrl} can't be used: ${message || 'it refuses the connection'}`)
  }
}

function startService(name: string, options: string[], isRestart = false): void {
  const program = path.join(import.meta.dirname, '../services', name, 'start.ts')
  // The service exits on its own some time after this process has exited and closed its stdin.
  const service = spawn(...withoutOpenFiles(process.execPath, [program, ...options], process.umask()), {
    stdio: ['pipe', 'inherit', 'pipe'],
    detached: true, // Ctrl+C must reach only the application, whose pages still write during the quit.
  })
  service.stderr.on('data', (text) => console.error(`[${name}] ${String(text).trimEnd()}`))
  service.once('error', (error) => console.error(`The local service ${name} can't be started:`, error))
  // Restart a service that is killed or crashes later. A restart fails for as long as the disk is full, so it is repeated.
  // What fails from the start may fail for good, such as when another program has the port, so it is tried less often.
  const delayMs = isRestart ? retryDelayMs : firstStartRetryMs
  const startedAt = Date.now()
  service.once('exit', (code, signal) => {
    if (signal || (code !== 0 && Date.now() - startedAt > 60_000)) startService(name, options, true)
    else if (code !== 0) setTimeout(startService, delayMs, name, options, isRestart)
  })
}
