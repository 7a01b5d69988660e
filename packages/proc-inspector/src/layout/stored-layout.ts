import { LocalStorageKey } from '@orvelle/lib-ipc/preferences/local-storage-key.ts'
import * as v from 'valibot'

const section = v.fallback(v.looseObject({ visible: v.boolean() }), () => ({ visible: false }))

export const storedSections = [
  'localWindows',
  'remoteWindows',
  'ipcContacts',
  'remoteConfig',
  'processes',
  'session',
  'jitsiStats',
  'misc',
  'timings',
  'callQuality',
] as const

/** Members that this version doesn't know are kept, and written back. */
const schema = v.looseObject({
  ...v.entriesFromList(storedSections, section),
  profiler: v.optional(v.unknown(), { visible: false }),
  windowSize: v.fallback(v.optional(v.object({ x: v.number(), y: v.number() })), undefined),
})
type StoredLayout = v.InferOutput<typeof schema>

export function loadInspectorState(): StoredLayout {
  try {
    return v.parse(schema, JSON.parse(localStorage.getItem(LocalStorageKey.INSPECTOR) ?? '{}'))
  } catch (error) {
    console.error('Error loading inspector state', error)
    return v.parse(schema, {})
  }
}

export function saveInspectorState(layout: StoredLayout): void {
  localStorage.setItem(LocalStorageKey.INSPECTOR, JSON.stringify(layout))
}
