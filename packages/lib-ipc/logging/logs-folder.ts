import os from 'node:os'
import path from 'node:path'

interface Host {
  system: string
  home: string
  environment: Readonly<Record<string, string | undefined>>
}

/** Returns the folder of the log and trace files; "--user-data-dir=" doesn't affect it. */
export function logsFolder({ system, home, environment }: Host = thisHost()): string {
  if (system === 'darwin') return path.join(home, 'Library/Logs/Orvelle')
  const applicationData = environment.APPDATA || environment.XDG_CONFIG_HOME || path.join(home, '.config')
  return path.join(applicationData, 'Orvelle/logs')
}

const thisHost = () => ({ system: process.platform, home: os.homedir(), environment: process.env })
