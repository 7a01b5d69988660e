import { readdirSync, readFileSync } from 'node:fs'
import { setPriority } from 'node:os'
import path from 'node:path'
import { readOwnProcesses } from './process-metrics.ts'

/** Of a processor's time. A voice needs less, and pictures need more. */
const busyShare = 0.08
/** How much of its time a thread waits at least while the processor is full. */
const waitingShare = 0.1
const lowPriority = 10
/** Sound is a lot of work for a slow processor, too, and so are the packets, in which voices and pictures come together. */
const threadsForVoices = /Audio|WebRTC|IOT/

interface Times {
  running: number
  waiting: number
}

/**
 * The threads of the application that take up a full processor, such as those that encode and draw pictures. Sound comes
 * too late there, because an ordinary user's programs can't raise the priority of its threads. They can only lower that
 * of others, which then keep it until they end.
 */
export class BusyThreads {
  #before = new Map<string, Times>()
  #lookedAt = performance.now()

  /** Puts those that have been busy since the last call behind all other threads. */
  giveWay(engineId: number): void {
    const now = performance.now()
    const elapsed = (now - this.#lookedAt) * 1e6
    const times = new Map(readOwnProcesses(engineId).flatMap(({ id }) => readThreads(id)))
    for (const [folder, { running, waiting }] of times) {
      const before = this.#before.get(folder) ?? { running, waiting }
      const isBusy = running - before.running > busyShare * elapsed
      if (isBusy && waiting - before.waiting > waitingShare * elapsed) lowerPriority(folder)
    }
    this.#before = times
    this.#lookedAt = now
  }
}

/** Reads from each thread's folder how many nanoseconds it has worked and waited. Main threads answer what the user does. */
function readThreads(process: number): [folder: string, Times][] {
  const folder = `/proc/${process}/task`
  try {
    const threads = readdirSync(folder).filter((thread) => thread !== String(process))
    return threads.map((thread) => {
      const times = readFileSync(`${folder}/${thread}/schedstat`, 'utf8').split(' ').map(Number)
      return [`${folder}/${thread}`, { running: times[0]!, waiting: times[1]! }]
    })
  } catch {
    return [] // One has just ended.
  }
}

function lowerPriority(folder: string): void {
  try {
    const isForVoices = threadsForVoices.test(readFileSync(`${folder}/comm`, 'utf8'))
    if (!isForVoices) setPriority(Number(path.basename(folder)), lowPriority)
  } catch {
    // It has just ended.
  }
}
