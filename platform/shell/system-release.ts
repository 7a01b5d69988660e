import os from 'node:os'

/** The Windows release that the application sees. On other systems it behaves as on this build of Windows 11. */
export const systemRelease = () => (process.platform === 'win32' ? os.release() : '10.0.22631')
