export type UserSettingsTab =
  'general' | 'audio' | 'camera' | 'display' | 'windows-mouse' | 'profile' | 'integrations' | 'shortcuts' | 'support'
