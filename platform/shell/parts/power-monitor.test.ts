import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { powerMonitor } from './power-monitor.ts'

test('notices of the login service become events', async () => {
  const address = `unix:path=${join(mkdtempSync(join(tmpdir(), 'bus-')), 'socket')}`
  const bus = spawn('dbus-daemon', ['--session', '--nofork', '--print-address', `--address=${address}`])
  onTestFinished(() => void bus.kill())
  await once(bus.stdout, 'data')
  vi.stubEnv('DBUS_SYSTEM_BUS_ADDRESS', address)
  vi.stubEnv('XDG_SESSION_ID', '3')
  const events = new Set<string>()
  for (const name of ['suspend', 'resume', 'lock-screen', 'unlock-screen'] as const) {
    powerMonitor.on(name, () => events.add(name))
  }
  const send = (path: string, signal: string, ...values: string[]) => {
    const options = ['--object-path', `/org/freedesktop/login1${path}`, '--signal', `org.freedesktop.${signal}`]
    const env = { ...process.env, DBUS_SESSION_BUS_ADDRESS: address }
    execFileSync('gdbus', ['emit', '--session', ...options, ...values], { env })
  }
  const lock = (session: string, hint: string) =>
    send(`/session/${session}`, 'DBus.Properties.PropertiesChanged', "'Session'", `{'Id': <'3'>, ${hint}}`, "['Idle']")

  await vi.waitFor(() => {
    send('', 'login1.Manager.PrepareForSleep', 'true')
    expect(events).toContain('suspend') // from here on the bus knows us
  })
  send('', 'login1.Manager.PrepareForSleep', 'false')
  lock('_34', "'LockedHint': <true>") // another person's session
  lock('_33', "'IdleHint': <true>")
  lock('_33', "'LockedHint': <true>")
  lock('_33', "'LockedHint': <false>")

  await vi.waitFor(() => expect([...events]).toEqual(['suspend', 'resume', 'lock-screen', 'unlock-screen']))
})
