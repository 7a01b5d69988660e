/** Adds the methods that the module's tracks lack, and replaces their fake camera settings. */
export function completeTrack(track: MediaStreamTrack): MediaStreamTrack {
  if (Object.hasOwn(track, 'getConstraints')) return track
  return Object.defineProperties(track, {
    getSettings: { value: () => ({ deviceId: 'default', facingMode: 'front' }) },
    getConstraints: { value: () => ({}) },
    applyConstraints: { value: async () => {}, configurable: true },
  })
}
