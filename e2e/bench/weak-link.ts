import { setTimeout as sleep } from 'node:timers/promises'
import { innerArea } from '@orvelle/lib-surfaces/pair-window-frame.ts'
import { type Figure, figure, medianTime } from '@orvelle/shell/bench/figure.ts'
import { showClockPage, watchClockPage } from '../fixtures/capture/clock-page.ts'
import { shareWindows, startEventLog } from '../fixtures/meeting/desktop.ts'
import type { Member } from '../fixtures/meeting/member.ts'
import { PairWindow } from '../fixtures/meeting/pair-window.ts'
import { gatherTeam } from '../fixtures/meeting/team.ts'
import type { Office } from '../fixtures/office.ts'
import { inDistantOffice, type Weaken } from './distant-office.ts'

const settleMs = 10_000
const measuredMs = 20_000
const latestVoiceMs = 1500

/**
 * Ann sends her camera and a scrolling window to Bob and Carl, 40 ms from the server. Bob's link carries 500 kbit/s;
 * the baseline is the same call before it was narrowed.
 */
export const benchWeakLink = (): Promise<Figure[]> => inDistantOffice(benchCall)

async function benchCall(office: Office, weaken: Weaken): Promise<Figure[]> {
  const settings = { sharingNotificationPreference: 'never' } as const
  const { members, room } = await gatherTeam(office, ['Ann', 'Bob', 'Carl'] as const, { settings })
  const [ann, bob, carl] = members
  await Promise.all(members.map((member) => member.join(room)))
  await ann.meets(bob, carl)
  await ann.click('Turn on camera')
  const { id } = await startEventLog(ann, '800x600+100+300')
  const stopPage = await showClockPage(ann.display, id)
  try {
    await shareWindows(ann, id)
    const watchers = await Promise.all([bob, carl].map(watcherFor))
    const voicesOf = async (...speakers: Member[]) =>
      (await Promise.all(speakers.map((speaker) => voiceDelays(bob, speaker)))).flat()
    const measure = async () => {
      await sleep(settleMs)
      const [slow, other, voices] = await Promise.all([watchers[0]!(), watchers[1]!(), voicesOf(ann, carl)])
      return { slow, other, voices }
    }

    const wide = await measure()
    weaken(bob, { bitsPerSecond: 500_000 })
    const narrow = await measure()
    const rate = (ages: number[]) => (1000 * ages.length) / measuredMs
    const heardShare = (delays: number[]) => (100 * delays.filter(Number.isFinite).length) / delays.length
    return [
      figure('slow receiver, window', rate(narrow.slow), 'frames/s', rate(wide.slow)),
      medianTime('slow receiver, behind', narrow.slow, wide.slow),
      figure('slow receiver, voices heard', heardShare(narrow.voices), '%', heardShare(wide.voices)),
      medianTime('slow receiver, voices behind', narrow.voices, wide.voices),
      figure('other receiver, window', rate(narrow.other), 'frames/s', rate(wide.other)),
      medianTime('other receiver, behind', narrow.other, wide.other),
    ]
  } finally {
    stopPage()
  }
}

async function watcherFor(viewer: Member): Promise<() => Promise<number[]>> {
  const window = await PairWindow.find(viewer, 'Ann - Xev')
  return async () => watchClockPage(viewer.display, innerArea(await window.bounds(), 1), measuredMs)
}

/** How late the listener hears each beep of a speaker's microphone, or Infinity for one that it doesn't hear. */
export async function voiceDelays(listener: Member, speaker: Member): Promise<number[]> {
  const [ear, mouth] = await Promise.all([listener.sessionWindow(), speaker.sessionWindow()])
  const [heard, said] = await Promise.all([
    ear.evaluate((options) => media.beeps(options), { of: speaker.name, durationMs: measuredMs }),
    mouth.evaluate((options) => media.beeps(options), { durationMs: measuredMs - latestVoiceMs }),
  ])
  return said.map((saidAt) => {
    const delayMs = (heard.find((time) => time >= saidAt) ?? Infinity) - saidAt
    return delayMs < latestVoiceMs ? delayMs : Infinity
  })
}
