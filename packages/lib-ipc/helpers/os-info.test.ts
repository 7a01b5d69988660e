import { expect, test, vi } from 'vitest'
import { isMacOS13OrLater, isSupportedOS } from './os-info.ts'
import { readOSInfo } from './read-os-info.ts'

const versionTool = () => 'ProductName:\t\tmacOS\nProductVersion:\t\t13.4.1\nBuildVersion:\t\t22F82\n'
const brokenTool = () => {
  throw new Error('not there')
}

test('the OS version comes from the release string, and on macOS from sw_vers', () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  expect(readOSInfo('10.0.22631', 'win32')).toEqual({ name: 'Windows', version: '10.0.22631' })
  const mac = { kernel_version: '22.5.0', name: 'macOS', version: '13.4.1', build: '22F82' }
  expect(readOSInfo('22.5.0', 'darwin', versionTool)).toEqual(mac)
  const unnamed = { kernel_version: '23.5.0', name: 'Mac OS X', version: '10.19' }
  expect(readOSInfo('23.5.0', 'darwin', brokenTool)).toEqual(unnamed)
  expect(readOSInfo('6.1', 'linux')).toEqual({ name: 'linux' })
})

test.each([
  ['win32', '10.0.22631', { supported: true, mac13: false }],
  ['win32', '6.1.7601', { supported: false, mac13: false }],
  ['darwin', '10.14.6', { supported: false, mac13: false }],
  ['darwin', '10.15', { supported: true, mac13: false }],
  ['darwin', '13.0', { supported: true, mac13: true }],
  ['darwin', undefined, { supported: true, mac13: false }],
  ['linux', '10.0', { supported: false, mac13: false }],
])('%s %s', (system, version, expected) => {
  const info = { name: '', version }
  expect({
    supported: isSupportedOS(info, system),
    mac13: isMacOS13OrLater(info, system),
  }).toEqual(expected)
})
