/** An invalid call or registration, as opposed to an error that a service threw. */
export class IpcProxyError extends Error {
  override readonly name = 'IpcProxyError'
}
