import type { Deployment } from './config/deployment.ts'
import type { InitConfiguration } from './config/init-configuration.ts'
import { readGlobal } from './core/page.ts'
import { Runtime, sdkVersion, type TrackingConsent } from './core/runtime.ts'
import { LogIntakeClient } from './log-intake-client.ts'
import { IntakeLogger, type LoggerOptions } from './logger/intake-logger.ts'

export type TolvaneLogs = ReturnType<typeof createPublicInterface>

/** Creates the page's client for the log intake and publishes it as `TV_LOGS`. It sends nothing before `init`. */
export function createTolvaneLogs(deployment: Deployment): TolvaneLogs {
  const runtime = new Runtime(deployment)
  const tolvaneLogs = createPublicInterface(runtime)
  Object.defineProperty(tolvaneLogs, '_setDebug', { value: (isOn: boolean) => (runtime.monitor.isDebugging = isOn) })
  register(tolvaneLogs, runtime)
  return tolvaneLogs
}

function createPublicInterface(runtime: Runtime) {
  const client = new LogIntakeClient(runtime)
  const { globalContext, user, account } = client.contexts
  const loggers = new Map<string, IntakeLogger>()
  const guard = runtime.monitor.guard.bind(runtime.monitor)
  return {
    version: sdkVersion,
    onReady: (callback: () => void) => callback(),
    init(configuration: InitConfiguration): void {
      const { stack = '' } = new Error()
      runtime.monitor.runGuarded(() => client.init(configuration, stack))
    },
    /** Whether logs go out. Until then the latest 500 wait. */
    isStarted: () => client.isStarted,
    /** Sends all waiting logs now, and rejects unless the intake accepts them. Those worth a retry stay queued. */
    deliver: () => client.deliver(),
    /** Ends its timers and listeners, and gives back the functions that it has wrapped. */
    stop: () => runtime.monitor.stop(),
    setTrackingConsent: guard((consent: TrackingConsent) => client.setTrackingConsent(consent)),
    getInitConfiguration: guard(() => client.getInitConfiguration()),
    getInternalContext: guard((startTime?: number) => client.getInternalContext(startTime)),

    logger: new IntakeLogger(runtime, client.handleLog),
    createLogger(name: string, options?: LoggerOptions): IntakeLogger {
      const logger = new IntakeLogger(runtime, client.handleLog, name, options)
      loggers.set(name, logger)
      return logger
    },
    getLogger: (name: string) => loggers.get(name),

    getGlobalContext: guard(globalContext.getContext),
    setGlobalContext: guard(globalContext.setContext),
    setGlobalContextProperty: guard(globalContext.setContextProperty),
    removeGlobalContextProperty: guard(globalContext.removeContextProperty),
    clearGlobalContext: guard(globalContext.clearContext),

    getUser: guard(user.getContext),
    setUser: guard(user.setContext),
    setUserProperty: guard(user.setContextProperty),
    removeUserProperty: guard(user.removeContextProperty),
    clearUser: guard(user.clearContext),

    getAccount: guard(account.getContext),
    setAccount: guard(account.setContext),
    setAccountProperty: guard(account.setContextProperty),
    removeAccountProperty: guard(account.removeContextProperty),
    clearAccount: guard(account.clearContext),
  }
}

/** A page may have put a placeholder there, whose `q` holds callbacks that wait for the client. */
function register(tolvaneLogs: TolvaneLogs, { display }: Runtime): void {
  const former = readGlobal('TV_LOGS') as { version?: string; q?: (() => void)[] } | undefined
  if (former?.version && !former.q) {
    display.warn('SDK is loaded more than once. This is unsupported and might have unexpected behavior.')
  }
  Reflect.set(globalThis, 'TV_LOGS', tolvaneLogs)
  for (const callback of former?.q ?? []) {
    try {
      callback()
    } catch (error) {
      display.error('onReady callback threw an error:', error)
    }
  }
}
