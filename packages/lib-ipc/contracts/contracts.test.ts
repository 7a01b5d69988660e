import { expect, test } from 'vitest'
import type { Client } from '../rpc/create-proxy.ts'
import type { Hosted } from '../rpc/register-proxy.ts'
import type { ServiceDescriptor } from '../rpc/service-descriptor.ts'
import type { ScreenService } from './screen-service.ts'

const modules = Object.values(import.meta.glob<object>(['./*.ts', '!./*.test.ts'], { eager: true }))
const contracts = modules
  .flatMap((module) => Object.values(module))
  .filter((exported): exported is ServiceDescriptor => Object.hasOwn(Object(exported), 'channel'))

test('every service has a channel of its own', () => {
  const channels = contracts.map(({ channel }) => channel)
  expect(channels).toContain('session-api')
  expect(channels.filter((channel, index) => channels.indexOf(channel) !== index)).toEqual([])
})

/** Never called: the type check is the test. */
export function mistakesDoNotCompile(client: Client<ScreenService>, host: Hosted<ScreenService>) {
  // @ts-expect-error no such member
  void client.getCurrentDisplays()
  // @ts-expect-error an argument of another type
  void client.getDisplayNearestPoint({ left: 1, top: 2 })
  // @ts-expect-error a result of another type
  const primary: Promise<number> = client.getPrimaryDisplay()
  // @ts-expect-error a host that returns another type
  const broken: Hosted<ScreenService> = { ...host, getPrimaryDisplay: () => 1 }
  return [primary, broken]
}
