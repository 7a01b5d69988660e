import os from 'node:os'

/** The release of the system that the application is made for; on any other one it runs as on this Windows 11. */
export const systemRelease = () => (process.platform === 'win32' ? os.release() : '10.0.22631')
