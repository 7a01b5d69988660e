import { escapeHtml } from '@orvelle/lib-base/text.ts'
import type { InstallationSettings } from '@orvelle/lib-ipc/settings/installation-settings.ts'
import { websitePage } from '@orvelle/lib-ipc/settings/own-pages.ts'

interface Meeting {
  inviteLink: string
  /** Missing when no user is signed in. */
  inviterName?: string | null
}
type Addresses = Pick<
  InstallationSettings,
  'googleCalendarUrl' | 'outlookUrl' | 'websiteUrl' | 'serverUrl' | 'cloudPort'
>

/** Returns the Google Calendar URL for a new meeting in the room. */
export function googleCalendarPage(meeting: Meeting, settings: Addresses): string {
  const { subject, body } = makeCalendarInviteData(meeting, settings)
  const query = queryOf({ text: subject, location: meeting.inviteLink, details: body })
  return `${settings.googleCalendarUrl}/calendar/u/0/r/eventedit?${query}`
}

/** Returns the Outlook URL for a new meeting in the room. */
export function outlookPage(meeting: Meeting, settings: Addresses): string {
  const { subject, body } = makeCalendarInviteData(meeting, settings)
  const query = queryOf({
    path: '/calendar/action/compose',
    rru: 'addevent',
    subject,
    location: meeting.inviteLink,
    details: '[USER NAME]',
    body: `${body}.`,
    allday: 'false',
  })
  return `${settings.outlookUrl}/owa/?${query}`
}

/** The subject is plain text, the body HTML. */
function makeCalendarInviteData({ inviteLink, inviterName }: Meeting, settings: Addresses) {
  const subject = inviterName ? `Orvelle with ${inviterName}` : 'Collaborate on Orvelle'
  const firstLine = inviterName ? `${escapeHtml(inviterName)} invites you to collaborate on Orvelle.` : subject
  const downloadPage = websitePage('/download', settings)
  const body = [
    `${firstLine}<br><br>Join here:<br>${linkTo(inviteLink, escapeHtml(inviteLink))}<br><br>`,
    'Orvelle lets your team talk, share windows and work on them together. ',
    ...(downloadPage ? [`(${linkTo(downloadPage, 'learn more & download the app')})`] : []),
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
