/** Whether the machine has a network, as the page engine sees it; a process without a page engine counts as online. */
export const isOnline = (): boolean => (globalThis.navigator as Partial<Navigator> | undefined)?.onLine ?? true
