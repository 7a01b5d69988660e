import type { LocalStorageKey } from './local-storage-key.ts'

/** Stores the string; null removes the key. */
export function storeString(key: LocalStorageKey, text: string | null): void {
  if (text === null) localStorage.removeItem(key)
  else localStorage.setItem(key, text)
}

export function readStoredNumber(key: LocalStorageKey): number | null {
  const text = localStorage.getItem(key)
  return text === null ? null : Number(text)
}
