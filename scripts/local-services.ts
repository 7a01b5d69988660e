import { spawn } from 'node:child_process'
import path from 'node:path'
import type { InstallationSettings } from '@orvelle/lib-ipc/settings/installation-settings.ts'
import { app } from '@orvelle/shell/electron.ts'

/** Starts the services that this machine needs for itself, or joins those that another instance has started. */
export function startLocalServices(settings: InstallationSettings): void {
  const { cloudPort, conferenceHost, conferencePort, conferenceUrl, localServicesFolder } = settings
  if (cloudPort === 0) return // A project of the team's own also names the conference server.
  const folder = localServicesFolder || path.join(app.getPath('appData'), app.getName(), 'services')
  const conference = conferenceUrl || `http://${conferenceHost}:${conferencePort}`
  startService('cloud', `--folder=${folder}`, `--port=${cloudPort}`, `--conference=${conference}`)
  if (conferenceUrl || conferencePort === 0) return
  const keyFile = path.join(folder, 'conference.key')
  startService('conference', `--key-file=${keyFile}`, `--port=${conferencePort}`, `--host=${conferenceHost}`)
}

function startService(name: string, ...options: string[]): void {
  const program = path.join(import.meta.dirname, '../services', name, 'start.ts')
  // It ends by itself some time after its standard input has closed with this process.
  const service = spawn(process.execPath, [program, ...options], {
    stdio: ['pipe', 'inherit', 'inherit'],
    detached: true, // An interrupt at the terminal is for the application, whose pages still write while it ends.
  })
  service.once('error', (error) => console.error(`The local service ${name} can't be started:`, error))
  // One that can't run says why at once and stays away; one that is killed or crashes later is missed.
  const startedAt = Date.now()
  service.once('exit', (code, signal) => {
    if (signal || (code !== 0 && Date.now() - startedAt > 60_000)) startService(name, ...options)
  })
}
