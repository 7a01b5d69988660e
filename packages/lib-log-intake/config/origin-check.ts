import type { Display } from '../core/display.ts'
import type { OriginRule } from './init-configuration.ts'

const extensionAddress = /(chrome|moz)-extension:\/\//

/** Returns why the client must not run on this page, if so. `initStack` is the call stack of `init`. */
export function findOriginFault(
  rules: OriginRule[] | undefined,
  initStack: string,
  display: Display,
): string | undefined {
  const origin = globalThis.location?.origin ?? ''
  if (rules) {
    return rules.some((rule) => matches(rule, origin, display)) ? undefined : 'SDK initialized on a non-allowed domain.'
  }
  const [, caller = ''] = initStack.split('\n').filter((line) => /^\s*at\s|@/.test(line))
  if (extensionAddress.test(origin) || !extensionAddress.test(caller)) return undefined
  return 'Running the Browser SDK in a Web extension content script is forbidden unless the `allowedTrackingOrigins` option is provided.'
}

function matches(rule: OriginRule, origin: string, display: Display): boolean {
  try {
    if (typeof rule === 'function') return rule(origin)
    return rule instanceof RegExp ? rule.test(origin) : rule === origin
  } catch (error) {
    display.error(error)
    return false
  }
}
