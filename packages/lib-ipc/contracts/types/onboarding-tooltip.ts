export type OnboardingTooltip = 'remote-user-joined' | 'video-size' | 'share-window' | 'btf'
