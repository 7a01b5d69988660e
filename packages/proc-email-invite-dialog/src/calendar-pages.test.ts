import { expect, test } from 'vitest'
import { googleCalendarPage, outlookPage } from './calendar-pages.ts'

const inviteLink = 'https://join.example/Kitchen/abc?isSlack=true&x'
const addresses = {
  googleCalendarUrl: 'https://google.example',
  outlookUrl: 'https://outlook.example',
  websiteUrl: 'https://orvelle.example',
  serverUrl: '',
  cloudPort: 0,
}
const htmlLink = inviteLink.replace('&', '&#38;')
const end = [
  `<br><br>Join here:<br><a href="${htmlLink}">${htmlLink}</a><br><br>`,
  'Orvelle lets your team talk, share windows and work on them together. ',
  '(<a href="https://orvelle.example/download">learn more & download the app</a>)',
].join('')

test.each([
  { inviterName: undefined, subject: 'Collaborate on Orvelle', firstLine: 'Collaborate on Orvelle' },
  { inviterName: null, subject: 'Collaborate on Orvelle', firstLine: 'Collaborate on Orvelle' },
  {
    inviterName: 'Ann (R&D) <b> #1',
    subject: 'Orvelle with Ann (R&D) <b> #1',
    firstLine: 'Ann (R&#38;D) &#60;b&#62; #1 invites you to collaborate on Orvelle.',
  },
])('the meeting pages name the inviter: $inviterName', ({ inviterName, subject, firstLine }) => {
  const meeting = { inviteLink, inviterName }
  const pages = [googleCalendarPage(meeting, addresses), outlookPage(meeting, addresses)].map((page) => new URL(page))
  expect(pages.map(({ origin, pathname }) => origin + pathname)).toEqual([
    'https://google.example/calendar/u/0/r/eventedit',
    'https://outlook.example/owa/',
  ])
  expect(pages.map(({ searchParams }) => [...searchParams])).toEqual([
    [
      ['text', subject],
      ['location', inviteLink],
      ['details', firstLine + end],
    ],
    [
      ['path', '/calendar/action/compose'],
      ['rru', 'addevent'],
      ['subject', subject],
      ['location', inviteLink],
      ['details', '[USER NAME]'],
      ['body', `${firstLine}${end}.`],
      ['allday', 'false'],
    ],
  ])
  for (const { search } of pages) expect(search).toMatch(/^\?[\w%=&.~-]+$/)
})
