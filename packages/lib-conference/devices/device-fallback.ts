import type { Scope } from '@orvelle/lib-base/scope.ts'
import { retryUntil } from '@orvelle/lib-ipc/helpers/retry.ts'
import type { Logger } from '@orvelle/lib-ipc/logging/logger.ts'
import { chooseDefaultDevice } from '@orvelle/lib-ipc/preferences/select-device.ts'
import type { Device } from './follow-devices.ts'

const switchCooldownMs = 500

interface Replaceable {
  kind: 'audioinput' | 'videoinput'
  /** What is in use, once any running switch is over. */
  current(): unknown
  use(deviceId: string): Promise<void>
  /** Called when no device of this kind is left. */
  turnOff(): Promise<void>
}

/** Replaces the microphone or camera in use by the system's default one. */
export type Fallback = (reason: string, devices: Device[]) => Promise<void>

/** Returns the fallback of one device. It drops requests that come during a switch or just after it. */
export function createFallback(scope: Scope, logger: Logger, { kind, current, use, turnOff }: Replaceable): Fallback {
  let isSwitching = false
  return async (reason, devices) => {
    if (isSwitching) {
      logger.warn('Ignoring fallback request - switch already in progress', { reason, kind })
      return
    }
    isSwitching = true
    const start = performance.now()
    logger.warn('The current media track was removed or failed. Falling back to default.', { reason, kind })
    try {
      const lost = await current()
      const device = await findDefaultDevice(kind, devices, logger)
      // The search can take seconds, in which the user may have turned on another device.
      if ((await current()) !== lost || scope.hasEnded) return
      if (!device) {
        await turnOff()
        logger.report('Could not find a default device to fall back to.', undefined, { kind })
        return
      }
      await use(device.deviceId)
      logger.info('Fallback device switch completed', { reason, kind, durationMs: performance.now() - start })
    } catch (error) {
      logger.report('Failed to fall back to another device', error, { kind })
    } finally {
      scope.after(switchCooldownMs, () => (isSwitching = false))
    }
  }
}

async function findDefaultDevice(kind: MediaDeviceKind, devices: Device[], logger: Logger): Promise<Device | null> {
  const ofKind = (list: Device[]) => list.filter((device) => device.kind === kind)
  if (ofKind(devices).length > 0) return chooseDefaultDevice(kind, ofKind(devices))
  logger.warn('No devices retrieved from Jitsi. Requesting devices from the browser.')
  const enumerate = () => navigator.mediaDevices.enumerateDevices()
  try {
    return chooseDefaultDevice(
      kind,
      await retryUntil(
        async () => ofKind(await enumerate()),
        ({ length }) => length > 0,
        2000,
        5,
      ),
    )
  } catch {
    return null
  }
}
