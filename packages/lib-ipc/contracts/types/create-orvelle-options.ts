export interface CreateOrvelleOptions {
  name: string
  password?: string
  ephemeral?: boolean
  joinNow: boolean
  joinOnLaunch: boolean
  suppressInviteDialog?: boolean
}
