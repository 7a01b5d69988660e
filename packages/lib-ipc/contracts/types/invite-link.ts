export interface InviteLink {
  id: string
  link: string
}
