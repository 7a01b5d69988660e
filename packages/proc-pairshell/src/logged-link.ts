import type { Scope } from '@orvelle/lib-base/scope.ts'
import { featureFlagsClient } from '@orvelle/lib-ipc/contracts/feature-flags.ts'
import type { Link } from '@orvelle/lib-ipc/contracts/terminal-channels.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'

const logger = rootLogger.namespace('pairshell-renderer')

/** Returns the link, with a debug line for each message while the terminal is being debugged. */
export function loggedLink<Out, In>(scope: Scope, uid: string, link: Link<Out, In>): Link<Out, In> {
  const flags = featureFlagsClient()
  let isOn = false
  void logger.warnIfFails('Failed to read the debug flag', async () => {
    isOn = await flags.getFeatureFlag('debug_pairshell')
  })
  scope.on(flags, 'feature-flag-changed', ({ flag, value }) => {
    if (flag === 'debug_pairshell') isOn = value
  })
  const log = (message: string, payload: unknown) => {
    if (isOn) logger.debug(message, { uid, length: lengthOf(payload) })
  }
  return {
    send(name, ...payload) {
      log(`Sending ${name}`, payload[0])
      link.send(name, ...payload)
    },
    listen: (name, listener) =>
      link.listen(name, (payload) => {
        log(`Received ${name}`, payload)
        listener(payload)
      }),
  }
}

/** The log never holds what the terminal shows. */
function lengthOf(payload: unknown): number | undefined {
  if (typeof payload === 'string') return payload.length
  const { data } = (payload ?? {}) as { data?: string }
  return data?.length
}
