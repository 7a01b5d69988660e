/** What the library itself finds wrong with a call or a registration. */
export class IpcProxyError extends Error {
  override readonly name = 'IpcProxyError'
}
