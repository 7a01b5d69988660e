/** An invalid call or registration, as opposed to an error that a service threw. */
export class IpcProxyError extends Error {
  override readonly name = 'IpcProxyError'
}

/** The window that hosts the service has closed or crashed. */
export class HostGoneError extends IpcProxyError {}
