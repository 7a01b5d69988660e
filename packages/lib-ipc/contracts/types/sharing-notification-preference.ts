export type SharingNotificationPreference = 'always' | 'not-this-session' | 'never'
