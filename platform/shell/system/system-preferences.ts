/** Linux has no permission prompts for camera, microphone or screen. */
export const systemPreferences = {
  getMediaAccessStatus: (_mediaType: 'microphone' | 'camera' | 'screen') => 'granted' as const,
  askForMediaAccess: (_mediaType: 'microphone' | 'camera') => Promise.resolve(true),
}
