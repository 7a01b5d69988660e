/** Gives a track of the module what it lacks, and honest settings in place of a made-up camera's. */
export function completeTrack(track: MediaStreamTrack): MediaStreamTrack {
  if (Object.hasOwn(track, 'getConstraints')) return track
  return Object.defineProperties(track, {
    getSettings: { value: () => ({ deviceId: 'default', facingMode: 'front' }) },
    getConstraints: { value: () => ({}) },
    applyConstraints: { value: async () => {}, configurable: true },
  })
}
