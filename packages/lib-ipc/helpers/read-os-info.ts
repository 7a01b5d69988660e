import { execFileSync } from 'node:child_process'
import type { OsInfo } from '../contracts/types/machine.ts'
import { OPERATING_SYSTEM } from '../process/build-environment.ts'

const versionToolOfMacOS = () => execFileSync('/usr/bin/sw_vers', { encoding: 'utf8' })

/** Determines the OS name and version from the release string. Main process only. */
export function readOSInfo(
  release: string,
  system: string = OPERATING_SYSTEM,
  runVersionTool = versionToolOfMacOS,
): OsInfo {
  if (system === 'win32') return { name: 'Windows', version: release }
  if (system !== 'darwin') {
    console.warn(`[os-version] platform ${system} not supported`)
    return { name: system }
  }
  const info: OsInfo = { kernel_version: release, name: 'Mac OS X', version: `10.${Number.parseInt(release) - 4}` }
  try {
    const lines = runVersionTool()
    const valueOf = (label: string) => new RegExp(`^${label}:\\s*(.*)$`, 'm').exec(lines)?.[1]
    return {
      ...info,
      name: valueOf('ProductName') ?? info.name,
      version: valueOf('ProductVersion') ?? info.version,
      build: valueOf('BuildVersion'),
    }
  } catch (error) {
    console.warn('[os-version] the version tool failed', error)
    return info
  }
}
