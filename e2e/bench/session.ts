import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { type Figure, figure, medianTime } from '@orvelle/shell/bench/figure.ts'
import { launchTeam } from '../fixtures/meeting/team.ts'
import { clickRoom } from './join.ts'
import { benchPeerMessages } from './peer-messages.ts'
import { resourcesOf } from './resources.ts'

const sessionCount = 10
/** The browser ends the processes of closed windows in this time. */
const settleMs = 3000

/** Joins a teammate ten times: how long it takes, how fast messages travel, and what the sessions leave behind. */
export async function benchSession(): Promise<Figure[]> {
  const folder = await mkdtemp(path.join(tmpdir(), 'orvelle-voice-'))
  const voice = path.join(folder, 'voice.wav')
  await writeFile(voice, siren())
  const { office, members, room } = await launchTeam(['Ann', 'Bob'], {
    args: [`--use-file-for-fake-audio-capture=${voice}`],
  })
  const [ann, bob] = members
  try {
    await ann.join(room)
    const [joins, bare]: [number[], number[]] = [[], []]
    const uses: ReturnType<typeof resourcesOf>[] = []
    for (let count = 0; count < sessionCount; count++) {
      const { window, clickedAt } = await clickRoom(bob, room)
      joins.push((await window.evaluate(() => media.firstSound()))! - clickedAt)
      bare.push(await window.evaluate(() => media.timeBareCall('audio')))
      await bob.leave()
      await sleep(settleMs)
      uses.push(resourcesOf(bob.application.processes()))
    }
    await bob.join(room)
    const [second, last] = [uses[1]!, uses.at(-1)!]
    return [
      medianTime('click on a room until the teammate is heard', joins, bare),
      await benchPeerMessages(bob, ann),
      figure('memory after ten sessions', last.memoryMb, 'MB', second.memoryMb),
      figure('threads after ten sessions', last.threads, '', second.threads),
      figure('descriptors after ten sessions', last.descriptors, '', second.descriptors),
    ]
  } finally {
    await office.close()
    await rm(folder, { recursive: true })
  }
}

/**
 * A WAV file with a sound that never pauses, unlike the fake microphone's one beep a second. Its pitch keeps changing,
 * or it would be filtered out as noise.
 */
function siren(): Buffer {
  const rate = 48_000
  const samples = Int16Array.from({ length: rate }, (_, index) => {
    const turn = (2 * Math.PI * index) / rate
    return 16_000 * Math.sin(800 * turn + 100 * Math.sin(4 * turn))
  })
  const header = Buffer.from('RIFF....WAVEfmt ....................data....')
  const [pcmMono, twoBytesOf16Bits] = [0x0001_0001, 0x0010_0002]
  header.writeUInt32LE(36 + samples.byteLength, 4)
  for (const [index, field] of [16, pcmMono, rate, rate * 2, twoBytesOf16Bits].entries()) {
    header.writeUInt32LE(field, 16 + 4 * index)
  }
  header.writeUInt32LE(samples.byteLength, 40)
  return Buffer.concat([header, Buffer.from(samples.buffer)])
}
