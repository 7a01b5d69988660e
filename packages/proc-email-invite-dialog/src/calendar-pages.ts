import { escapeHtml } from '@orvelle/lib-base/text.ts'
import type { InstallationSettings } from '@orvelle/lib-ipc/settings/installation-settings.ts'

interface Meeting {
  inviteLink: string
  /** Missing when no user is signed in. */
  inviterName?: string | null
}
type Addresses = Pick<InstallationSettings, 'googleCalendarUrl' | 'outlookUrl' | 'websiteUrl'>

/** Returns the Google Calendar URL for a new meeting in the room. */
export function googleCalendarPage(meeting: Meeting, { googleCalendarUrl, websiteUrl }: Addresses): string {
  const { subject, body } = makeCalendarInviteData(meeting, websiteUrl)
  const query = queryOf({ text: subject, location: meeting.inviteLink, details: body })
  return `${googleCalendarUrl}/calendar/u/0/r/eventedit?${query}`
}

/** Returns the Outlook URL for a new meeting in the room. */
export function outlookPage(meeting: Meeting, { outlookUrl, websiteUrl }: Addresses): string {
  const { subject, body } = makeCalendarInviteData(meeting, websiteUrl)
  const query = queryOf({
    path: '/calendar/action/compose',
    rru: 'addevent',
    subject,
    location: meeting.inviteLink,
    details: '[USER NAME]',
    body: `${body}.`,
    allday: 'false',
  })
  return `${outlookUrl}/owa/?${query}`
}

/** The subject is plain text, the body HTML. */
function makeCalendarInviteData({ inviteLink, inviterName }: Meeting, websiteUrl: string) {
  const subject = inviterName ? `Orvelle with ${inviterName}` : 'Collaborate on Orvelle'
  const firstLine = inviterName ? `${escapeHtml(inviterName)} invites you to collaborate on Orvelle.` : subject
  const body = [
    `${firstLine}<br><br>Join here:<br>${linkTo(inviteLink, escapeHtml(inviteLink))}<br><br>`,
    'Orvelle lets your team talk, share windows and work on them together. ',
    `(${linkTo(`${websiteUrl}/download`, 'learn more & download the app')})`,
  ]
  return { subject, body: body.join('') }
}

const linkTo = (address: string, html: string) => `<a href="${escapeHtml(address)}">${html}</a>`

const queryOf = (values: Record<string, string>) =>
  Object.entries(values)
    .map(([name, value]) => `${name}=${encodeStrictly(value)}`)
    .join('&')

/** Calendars parse their parameters more than once, so every reserved character is escaped. */
const encodeStrictly = (text: string) =>
  encodeURIComponent(text).replace(/[!'()*]/g, (character) => `%${character.charCodeAt(0).toString(16).toUpperCase()}`)
