import { LocalStorageKey } from './local-storage-key.ts'
import { storeString } from './stored-values.ts'

export interface PreferredDevices {
  cameraDeviceId?: string
  micDeviceId?: string
  speakerDeviceId?: string
}

export function getPreferredDevices(): PreferredDevices {
  const read = (key: LocalStorageKey) => localStorage.getItem(key) ?? undefined
  return {
    cameraDeviceId: read(LocalStorageKey.PREFERRED_CAMERA),
    micDeviceId: read(LocalStorageKey.PREFERRED_MIC),
    speakerDeviceId: read(LocalStorageKey.PREFERRED_SPEAKERS),
  }
}

// Null clears the preference.
export const setPreferredCamera = (id: string | null) => storeString(LocalStorageKey.PREFERRED_CAMERA, id)
export const setPreferredMicrophone = (id: string | null) => storeString(LocalStorageKey.PREFERRED_MIC, id)
export const setPreferredSpeakers = (id: string | null) => storeString(LocalStorageKey.PREFERRED_SPEAKERS, id)
