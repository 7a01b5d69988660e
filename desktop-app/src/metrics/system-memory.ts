import os from 'node:os'

/** In kilobytes. */
export const systemMemory = () => ({ free: Math.round(os.freemem() / 1024), total: Math.round(os.totalmem() / 1024) })
