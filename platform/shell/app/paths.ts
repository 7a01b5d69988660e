import { homedir, tmpdir } from 'node:os'
import path from 'node:path'

export type PathName = 'home' | 'appData' | 'userData' | 'sessionData' | 'logs' | 'temp' | 'exe'

/** The defaults of `app.getPath`. */
export function defaultPath(name: PathName, applicationName: string): string {
  const appData = process.env.XDG_CONFIG_HOME || path.join(homedir(), '.config')
  const userData = path.join(appData, applicationName)
  const paths: Record<PathName, string> = {
    home: homedir(),
    appData,
    userData,
    sessionData: userData,
    logs: path.join(userData, 'logs'),
    temp: tmpdir(),
    exe: process.execPath,
  }
  return paths[name]
}
