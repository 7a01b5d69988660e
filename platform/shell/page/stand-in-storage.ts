import type { PageIpc } from './connect-page.ts'

/**
 * Transparent windows have no `localStorage`. This replacement is a copy of the other windows' storage that the main
 * process keeps in sync.
 */
export function standInStorage(ipc: PageIpc): void {
  let items: Map<string, string> | undefined
  const read = () => (items ??= new Map(ipc.sendSync('shell:storage') as Map<string, string>))
  const change = (key: string, value: string | null) => {
    if (value === null) read().delete(key)
    else read().set(key, value)
  }
  const write = (key: string, value: string | null) => {
    change(key, value)
    ipc.send('shell:store', key, value)
  }
  const methods = {
    get length() {
      return read().size
    },
    key: (index: number) => [...read().keys()][index] ?? null,
    getItem: (key: string) => read().get(String(key)) ?? null,
    setItem: (key: string, value: string) => write(String(key), String(value)),
    removeItem: (key: string) => write(String(key), null),
    clear: () => {
      for (const key of [...read().keys()]) write(key, null)
    },
  }
  const storage = new Proxy(methods, {
    get: (_, name) => (name in methods ? Reflect.get(methods, name) : read().get(String(name))),
    set: (_, name, value) => {
      write(String(name), String(value))
      return true
    },
    has: (_, name) => name in methods || read().has(String(name)),
    deleteProperty: (_, name) => {
      write(String(name), null)
      return true
    },
    ownKeys: () => [...read().keys()],
    getOwnPropertyDescriptor: (_, name) =>
      read().has(String(name))
        ? { value: read().get(String(name)), configurable: true, enumerable: true, writable: true }
        : undefined,
  })
  Object.defineProperty(globalThis, 'localStorage', { value: storage })
  ipc.on('shell:stored', (_event, key: string, value: string | null) => {
    const oldValue = items?.get(key) ?? null
    if (items) change(key, value)
    dispatchEvent(new StorageEvent('storage', { key, newValue: value, oldValue, url: location.href }))
  })
}
