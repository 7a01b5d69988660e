import type { OsInfo } from '../contracts/types/machine.ts'
import { reportMessage } from '../logging/error-report-client.ts'
import { OPERATING_SYSTEM } from '../process/build-environment.ts'
import { installation } from '../settings/installation.ts'

export const getOSInfo = (): OsInfo => installation().osInfo

/** Such as "Windows 10.0.22631". */
export function getOSNameAndVersion({ name, version } = getOSInfo()): string {
  return `${name} ${version}`
}

/** Windows 10 and 11, and macOS from 10.15 on. */
export function isSupportedOS({ version } = getOSInfo(), system: string = OPERATING_SYSTEM): boolean {
  if (system === 'win32') return version?.split('.')[0] === '10'
  if (system !== 'darwin') return false
  if (!version) return reportUnknownVersion(system, true)
  const [major = 0, minor = 0] = version.split('.').map(Number)
  return major >= 11 || minor > 14
}

export function isMacOS13OrLater({ version } = getOSInfo(), system: string = OPERATING_SYSTEM): boolean {
  if (system !== 'darwin') return false
  return version ? Number.parseInt(version) >= 13 : reportUnknownVersion(system, false)
}

function reportUnknownVersion(system: string, answer: boolean): boolean {
  reportMessage(`unable to detect OS version of ${system}`)
  return answer
}
