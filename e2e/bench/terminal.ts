import path from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { type Figure, figure, medianTime } from '@orvelle/shell/bench/figure.ts'
import { gatherTeam, launchTeam } from '../fixtures/meeting/team.ts'
import { TerminalWindow } from '../fixtures/meeting/terminal-window.ts'
import type { Office } from '../fixtures/office.ts'
import { until } from '../patience.ts'
import { inDistantOffice, type Weaken } from './distant-office.ts'

const keyCount = 41
const floodCount = 5
const lineCount = 200_000
/** A new guest asks for snapshots at first, and the host answers the last request after this time. */
const settleMs = 8000
const watchedMs = 20_000
const livelyGrid = { cols: 178, rows: 48 }

export const benchTerminal = async (): Promise<Figure[]> => [
  ...(await benchShell()),
  ...(await inDistantOffice(benchLivelyScreen)),
]

/** A guest's terminal in one instance against the host's own window in another. */
async function benchShell(): Promise<Figure[]> {
  const { office, members, room } = await launchTeam(['Ann', 'Bob'], {
    settings: { allowRemoteControlOnLaunch: true, allowRemoteControlOfReceivedWindowsOnLaunch: true },
  })
  const [ann, bob] = members
  return office.during(async () => {
    // The tests' applications log each message of a terminal, which would slow the flood.
    for (const { person } of members) {
      await person.do(() => services.featureFlags.setFeatureFlag({ flag: 'debug_pairshell', value: false }))
    }
    await Promise.all([ann.join(room), bob.join(room)])
    await bob.hasDirectChannelTo(ann)
    await ann.person.do(() => services.session.createPairshell())
    const [host, guest] = await Promise.all([TerminalWindow.find(ann), TerminalWindow.find(bob)])
    await until("the first text in the guest's terminal", async () => (await guest.text()).trim())
    await sleep(settleMs)

    const [echoes, ownEchoes]: [number[], number[]] = [[], []]
    for (let count = 0; count < keyCount; count++) {
      echoes.push(await timeEcho(guest))
      ownEchoes.push(await timeEcho(host))
      await host.press('ctrl+u')
      await until("an empty line in the guest's terminal", async () => !(await guest.text()).includes('x'))
    }
    const [floods, ownFloods]: [number[], number[]] = [[], []]
    for (let count = 0; count < floodCount; count++) {
      await host.type(`seq ${lineCount}; echo done$((${count}))`)
      const [entered, ...drawn] = await Promise.all([
        watchKey(host),
        ...[guest, host].map((window) => watchDrawing(window, `done${count}`)),
      ])
      await host.press('Return')
      floods.push((await drawn[0]!()) - (await entered()))
      ownFloods.push((await drawn[1]!()) - (await entered()))
    }
    return [
      medianTime("guest's key until its echo is drawn", echoes, ownEchoes),
      medianTime('200,000 lines until the guest has caught up', floods, ownFloods),
    ]
  })
}

/** How far guests are behind a program that draws a large screen each second. The baseline is the host's own window. */
async function benchLivelyScreen(office: Office, weaken: Weaken): Promise<Figure[]> {
  const options = { displaySize: '1920x1080' }
  const { members, room } = await gatherTeam(office, ['Ann', 'Bob', 'Carl'] as const, options)
  const [ann, bob, carl] = members
  await Promise.all(members.map((member) => member.join(room)))
  await ann.meets(bob, carl)
  await ann.person.do(() => services.session.createPairshell())
  const [host, bobs, carls] = await Promise.all([
    TerminalWindow.find(ann),
    TerminalWindow.find(bob),
    TerminalWindow.find(carl),
  ])
  await host.growTo(livelyGrid)
  await host.type(`${process.execPath} ${path.join(import.meta.dirname, '../fixtures/lively-screen.ts')}\n`)
  const measure = async () => {
    await sleep(settleMs)
    return Promise.all([watchLag(host), watchLag(bobs)])
  }

  weaken(bob, { bitsPerSecond: 500_000 })
  const [own, narrow] = await measure()
  // An application of an earlier version doesn't answer either.
  await carls.page.evaluate(() => void (emulator!.write = () => {}))
  const [ownLater, besideSilent] = await measure()
  return [
    figure('lively screen over 500 kbit/s, at most behind', narrow, 'ms', own),
    figure('the same beside a guest who never answers', besideSilent, 'ms', ownLater),
  ]
}

/** The longest time for which the window still had an earlier last line than the program had printed. */
function watchLag({ page }: TerminalWindow): Promise<number> {
  return page.evaluate(async (watchedMs) => {
    const startedAt = Date.now()
    let [printedAt, longest] = [startedAt, 0]
    while (Date.now() < startedAt + watchedMs) {
      const { rows, buffer } = emulator!
      const lastLine = buffer.active.getLine(buffer.active.baseY + rows - 1)!.translateToString()
      printedAt = Number(/at (\d+)/.exec(lastLine)?.[1] ?? printedAt)
      longest = Math.max(longest, Date.now() - printedAt - 1000)
      await new Promise((resolve) => setTimeout(resolve, 20))
    }
    return longest
  }, watchedMs)
}

async function timeEcho(window: TerminalWindow): Promise<number> {
  const typedBefore = (await window.text()).match(/x/g)?.join('') ?? ''
  const [pressed, drawn] = await Promise.all([watchKey(window), watchDrawing(window, `${typedBefore}x`)])
  await window.press('x')
  return (await drawn()) - (await pressed())
}

/** Returns a function that waits for the time of the next key. */
async function watchKey({ page }: TerminalWindow): Promise<() => Promise<number>> {
  const watch = await page.evaluateHandle(() => ({
    time: new Promise<number>((resolve) => {
      const onKey = ({ timeStamp }: Event) => resolve(Date.now() - (performance.now() - timeStamp))
      addEventListener('keydown', onKey, { capture: true, once: true })
    }),
  }))
  return () => watch.evaluate(({ time }) => time)
}

/** Returns a function that waits for the time at which the emulator has drawn the text, at the cursor or just above. */
async function watchDrawing({ page }: TerminalWindow, text: string): Promise<() => Promise<number>> {
  const watch = await page.evaluateHandle(
    (text) => ({
      time: new Promise<number>((resolve) => {
        const listener = emulator!.onRender(() => {
          const { active } = emulator!.buffer
          const lineAt = (above: number) => active.getLine(active.baseY + active.cursorY - above)?.translateToString()
          if (!lineAt(0)?.includes(text) && !lineAt(1)?.includes(text)) return
          listener.dispose()
          resolve(Date.now())
        })
      }),
    }),
    text,
  )
  return () => watch.evaluate(({ time }) => time)
}
