import { EventEmitter } from 'node:events'
import { type BusSignal, socketPathOf, watchBus } from './d-bus.ts'

type PowerEvents = Record<'suspend' | 'resume' | 'lock-screen' | 'unlock-screen' | 'newListener', []>

/** Emits suspend, resume and screen lock events, starting with the first listener. Without logind it emits nothing. */
export const powerMonitor = new EventEmitter<PowerEvents>()

powerMonitor.once('newListener', () => {
  const socket = socketPathOf(process.env.DBUS_SYSTEM_BUS_ADDRESS ?? '')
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

/** In object paths logind escapes a leading digit and every non-alphanumeric character as "_" and its hex code. */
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
