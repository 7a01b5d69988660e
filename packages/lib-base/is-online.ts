/** Whether Chromium considers the machine online. Always true in the main process. */
export const isOnline = (): boolean => (globalThis.navigator as Partial<Navigator> | undefined)?.onLine ?? true
