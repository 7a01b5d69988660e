export const ConferenceKind = { CAPTURE: 'capture', AUDIO_VIDEO: 'av' } as const
export type ConferenceKind = (typeof ConferenceKind)[keyof typeof ConferenceKind]
