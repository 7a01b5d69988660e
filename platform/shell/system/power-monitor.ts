import { EventEmitter } from 'node:events'
import { watchBus, type BusSignal } from './d-bus.ts'

type PowerEvents = Record<'suspend' | 'resume' | 'lock-screen' | 'unlock-screen' | 'newListener', []>

/**
 * Tells when the computer sleeps and wakes and when the session is locked, from the first listener on. Where the
 * system has no login service it stays silent.
 */
export const powerMonitor = new EventEmitter<PowerEvents>()

powerMonitor.once('newListener', () => {
  const socket = /unix:path=([^,;]+)/.exec(process.env.DBUS_SYSTEM_BUS_ADDRESS ?? '')?.[1]
  const session = sessionPath(process.env.XDG_SESSION_ID ?? '')
  const rules = [
    "type='signal',interface='org.freedesktop.login1.Manager',member='PrepareForSleep'",
    `type='signal',interface='org.freedesktop.DBus.Properties',member='PropertiesChanged',path='${session}'`,
  ]
  watchBus(socket ?? '/run/dbus/system_bus_socket', rules, (signal) => {
    const event = powerEvent(signal)
    if (event) powerMonitor.emit(event)
  })
})

/** In object paths the login service writes a leading digit, and all but letters and digits, as "_" and the code. */
function sessionPath(id: string): string {
  const escaped = id.replace(/^\d|[^a-z\d]/gi, (sign) => `_${sign.charCodeAt(0).toString(16)}`)
  return `/org/freedesktop/login1/session/${escaped}`
}

function powerEvent({ member, values }: BusSignal): keyof PowerEvents | undefined {
  if (member === 'PrepareForSleep') return values[0] ? 'suspend' : 'resume'
  const changed = new Map(values[1] as [string, unknown][])
  if (!changed.has('LockedHint')) return undefined
  return changed.get('LockedHint') ? 'lock-screen' : 'unlock-screen'
}
