import { DelegatingEventEmitter, type Emits, type EventsOf } from '@orvelle/lib-base/emitter.ts'
import { expect, test } from 'vitest'
import type { Client } from './create-proxy.ts'
import type { Hosted } from './register-proxy.ts'
import { defineService, eventFunctions } from './service-descriptor.ts'

interface Lamp extends Emits<{ switched: [isOn: boolean]; [room: `moved-${number}`]: [] }> {
  watts: number
  isOn(): Promise<boolean>
  switchTo(isOn: boolean): void
}

test('lists the members of a service in their order', () => {
  const lamp = defineService<Lamp>('lamp', {
    isOn: 'function',
    ...eventFunctions,
    switchTo: 'function',
    watts: 'value',
  })
  expect(Object.entries(lamp.properties).map(([name, kind]) => `${name}: ${kind}`)).toEqual([
    'isOn: function',
    'on: event-function',
    'off: event-function',
    'once: event-function',
    'removeAllListeners: event-function',
    'switchTo: function',
    'watts: value',
  ])
})

/** Never called: the type check is the test. */
export function mistakesDoNotCompile(lamp: Client<Lamp>) {
  // @ts-expect-error a member is missing
  defineService<Lamp>('lamp', { isOn: 'function', switchTo: 'function' })
  // @ts-expect-error a member is misspelt
  defineService<Lamp>('lamp', { isOn: 'function', switchTo: 'function', watts: 'value', wats: 'value' })
  // @ts-expect-error a value is not a function
  defineService<Lamp>('lamp', { isOn: 'function', switchTo: 'function', watts: 'function' })
  // @ts-expect-error a service without events has no event functions
  defineService<{ watts: number }>('lamp', { watts: 'value', on: 'event-function' })

  const answers: [Promise<boolean>, Promise<void>, Promise<number>] = [lamp.isOn(), lamp.switchTo(true), lamp.watts]
  lamp.on('switched', (isOn: boolean) => isOn).once('moved-7', () => {})
  // @ts-expect-error no such event
  lamp.on('moved-away', () => {})
  // @ts-expect-error the argument is of another type
  lamp.on('switched', (isOn: string) => isOn)

  class PlainLamp extends DelegatingEventEmitter<EventsOf<Lamp>> implements Hosted<Lamp> {
    watts = 40
    isOn = () => true
    async switchTo(isOn: boolean) {
      this.emit('switched', isOn)
    }
  }
  // @ts-expect-error a host needs every member
  const broken: Hosted<Lamp> = { watts: 40, isOn: () => true, on() {}, off() {} }
  return [answers, PlainLamp, broken]
}
