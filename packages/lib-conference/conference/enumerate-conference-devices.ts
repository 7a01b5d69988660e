import type { ConferenceLibrary } from '../library/conference-library.ts'

export const enumerateConferenceDevices = ({ mediaDevices }: ConferenceLibrary): Promise<MediaDeviceInfo[]> =>
  new Promise((resolve) => mediaDevices.enumerateDevices(resolve))
