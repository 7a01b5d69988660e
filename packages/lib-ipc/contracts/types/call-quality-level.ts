export type CallQualityLevel = 'excellent' | 'good' | 'bad' | 'unavailable'
