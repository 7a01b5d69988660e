/** A microphone, speaker or camera as the panels list it. */
export type MediaDevice = Pick<MediaDeviceInfo, 'deviceId' | 'groupId' | 'kind' | 'label'>

/** What the panels need of their window's list of devices. */
export interface DeviceEnumerator {
  getAvailableDevices(): Promise<MediaDevice[]>
  getSpeakers(): Promise<MediaDevice[]>
  getMicrophones(): Promise<MediaDevice[]>
  getVideoDevices(): Promise<MediaDevice[]>
}
