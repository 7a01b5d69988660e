/** Linux asks nobody for camera, microphone or screen: whoever is at the desktop may use them. */
export const systemPreferences = {
  getMediaAccessStatus: (_mediaType: 'microphone' | 'camera' | 'screen') => 'granted' as const,
  askForMediaAccess: (_mediaType: 'microphone' | 'camera') => Promise.resolve(true),
}
