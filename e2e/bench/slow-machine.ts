import { setTimeout as sleep } from 'node:timers/promises'
import { type Figure, figure, median } from '@orvelle/shell/bench/figure.ts'
import { bundleForPage } from '../fixtures/bundle-for-page.ts'
import { shareWindows } from '../fixtures/meeting/desktop.ts'
import { livelyDevices } from '../fixtures/meeting/lively-devices.ts'
import type { Member } from '../fixtures/meeting/member.ts'
import { PairWindow } from '../fixtures/meeting/pair-window.ts'
import type { ReceptionMeter } from '../fixtures/meeting/reception.ts'
import { startScrollingText } from '../fixtures/meeting/scrolling-text.ts'
import { steadyVoice } from '../fixtures/meeting/steady-voice.ts'
import { gatherTeam } from '../fixtures/meeting/team.ts'
import type { Office } from '../fixtures/office.ts'
import { until } from '../patience.ts'
import { inDistantOffice } from './distant-office.ts'
import { withoutRealtimeKit, withOwnCores } from './own-cores.ts'
import { voiceDelays } from './weak-link.ts'

declare const reception: ReceptionMeter

/** A late voice catches up only slowly. */
const settleMs = 15_000
const measuredMs = 20_000

/**
 * Bob's machine has one core, for the application and its display. He is in a call of three with cameras, in which Ann
 * shares a scrolling terminal; the baseline is the same before the third has come. Of his speech, the fake microphone
 * loses what Chromium reads late. The sound server behind a real one keeps it.
 */
export async function benchSlowMachine(): Promise<Figure[]> {
  const [devices, voice] = await Promise.all([livelyDevices(), steadyVoice()])
  const [camera] = devices.args
  try {
    return await withOwnCores(1, '1366x768', ({ display, command }) => {
      const optionsOf = (name: string) => ({
        settings: { sharingNotificationPreference: 'never' } as const,
        // In both calls everything goes over the server. Ann beeps.
        args: ['--no-p2p', camera!, ...(name === 'Ann' ? [] : voice.args)],
        ...(name === 'Bob' ? { display, command } : withoutRealtimeKit),
      })
      return inDistantOffice((office) => benchCall(office, optionsOf))
    })
  } finally {
    await Promise.all([devices.remove(), voice.remove()])
  }
}

async function benchCall(office: Office, optionsOf: Parameters<typeof gatherTeam>[2]): Promise<Figure[]> {
  const { members, room } = await gatherTeam(office, ['Ann', 'Bob', 'Carl'] as const, optionsOf)
  const [ann, bob, carl] = members
  const script = await bundleForPage(`${import.meta.dirname}/../fixtures/meeting/reception.ts`)
  await ann.mainMenu.context().addInitScript(script)
  const enter = async (member: Member) => {
    await member.join(room)
    await member.click('Turn on camera')
  }
  const measure = async (cameraCount: number) => {
    await until("the others' cameras on Bob's screen", async () => (await bob.perceived()).seen.length === cameraCount)
    await sleep(settleMs)
    const atAnns = await ann.sessionWindow()
    const [delays, { arrivedSound }] = await Promise.all([
      voiceDelays(bob, ann),
      atAnns.evaluate((ms) => reception.measure(ms), measuredMs),
    ])
    return { lateMs: median(delays), arrivedSound }
  }

  const id = await startScrollingText(ann)
  await Promise.all([ann, bob].map(enter))
  await ann.meets(bob)
  await shareWindows(ann, id)
  await PairWindow.find(bob, 'Ann - Xterm')
  const two = await measure(1)
  await enter(carl)
  const three = await measure(2)
  return [
    figure('one core: hears Ann late by', three.lateMs, 'ms', two.lateMs),
    figure('one core: speech that arrives', three.arrivedSound, '%', two.arrivedSound),
  ]
}
