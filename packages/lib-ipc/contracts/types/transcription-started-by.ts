export type TranscriptionStartedBy = 'user' | 'auto'
