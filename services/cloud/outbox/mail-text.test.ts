import { expect, test } from 'vitest'
import { mailText } from './mail-text.ts'

/** The name of the sender and that of the room, as an invitation shows them. */
function namesIn(inviterName: string, room: string): unknown[] {
  const data = { inviterName, inviteLink: `https://evil.test/${room}/1` }
  const mail = { to: 'bob@example.com', template: { name: 'email_invite' as const, data }, sender: 'eve@example.com' }
  const { subject, link } = mailText({ ...mail, inviteID: '1' }, 'https://team.test')
  return [/^(?:(.*) \()?eve@example\.com/.exec(subject)?.[1], /^https:\/\/team\.test\/(.*)\/1$/.exec(link!)?.[1]]
}

test.each([
  ["Zoë d'Arc-Łoś, Jr. (R&D)", 'R-D!', "Zoë d'Arc-Łoś, Jr. (R&D)", 'R-D!'],
  ['go to evil．test', 'go-to-evil.test', undefined, '-'],
  ['go to evil。test', '..', 'go to eviltest', '-'],
  ['go to evil.\u200btest', '.', undefined, '-'],
  ['see 192.0.2.9', 'see-192.0.2.9', undefined, '-'],
  ['\u202eAnn\0', '%E2%80%AEAnn', 'Ann', '-'],
  ['=?utf-8?q?go_to_evil=2etest?=', 'x'.repeat(4000), 'utf-8qgotoevil2etest', 'x'.repeat(60)],
  ['𠮷'.repeat(61), '', '𠮷'.repeat(60), '-'],
])('an invitation by %j to %j shows only names', (inviter, room, shownInviter, shownRoom) => {
  expect(namesIn(inviter, room)).toEqual([shownInviter, shownRoom])
})
