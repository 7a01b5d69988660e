// Measures how fast the application is, each figure against something simple in the same run:
//   npm run bench [name] [-- --json]
import { enterUsualDesktop } from '@orvelle/e2e/bench/usual-desktop.ts'
import type { Figure } from '@orvelle/shell/bench/figure.ts'
import { startVirtualDisplay } from '@orvelle/shell/virtual-display.ts'
import { enterNewHome } from './enter-new-home.ts'

const benchmarks: Record<string, () => Promise<Figure[]>> = {
  ipc: async () => (await import('@orvelle/shell/bench/ipc.ts')).benchIpc(),
  window: async () => (await import('@orvelle/shell/bench/window.ts')).benchWindow(),
  start: async () => (await import('@orvelle/shell/bench/start.ts')).benchStart(),
  application: async () => (await import('@orvelle/e2e/bench/application-start.ts')).benchApplicationStart(),
  idle: async () => (await import('@orvelle/e2e/bench/idle.ts')).benchIdle(),
  rpc: async () => (await import('@orvelle/e2e/bench/rpc.ts')).benchRpc(),
  conference: async () => (await import('@orvelle/e2e/bench/conference.ts')).benchConference(),
  session: async () => (await import('@orvelle/e2e/bench/session.ts')).benchSession(),
  control: async () => (await import('@orvelle/e2e/bench/control.ts')).benchControl(),
  reading: async () => (await import('@orvelle/e2e/bench/reading.ts')).benchReading(),
  'weak-link': async () => (await import('@orvelle/e2e/bench/weak-link.ts')).benchWeakLink(),
  chat: async () => (await import('@orvelle/e2e/bench/chat.ts')).benchChat(),
  logging: async () => (await import('@orvelle/e2e/bench/logging.ts')).benchLogging(),
  cloud: async () => (await import('@orvelle/cloud/bench/cloud.ts')).benchCloud(),
  call: async () => (await import('@orvelle/e2e/bench/call.ts')).benchCall(),
  company: async () => (await import('@orvelle/e2e/bench/company.ts')).benchCompany(),
  menu: async () => (await import('@orvelle/e2e/bench/menu.ts')).benchMenu(),
  terminal: async () => (await import('@orvelle/e2e/bench/terminal.ts')).benchTerminal(),
}

const names = process.argv.slice(2).filter((word) => !word.startsWith('--'))
const unknown = names.find((name) => !(name in benchmarks))
if (unknown) throw new Error(`No benchmark "${unknown}"; there are ${Object.keys(benchmarks).join(', ')}`)

await enterUsualDesktop()
enterNewHome()
Object.assign(process.env, { NODE_ENV: 'production', DISPLAY: (await startVirtualDisplay()).display })
const figures: Figure[] = []
for (const name of names.length > 0 ? names : Object.keys(benchmarks)) figures.push(...(await benchmarks[name]!()))

const round = (value: number) => Number(value.toPrecision(3))
const table = Object.fromEntries(
  figures.map(({ name, value, unit, baseline }) => [
    name,
    { value: round(value), unit, baseline: round(baseline), ratio: value === baseline ? 1 : round(value / baseline) },
  ]),
)
if (process.argv.includes('--json')) console.log(JSON.stringify(table, null, 2))
else console.table(table)
process.exit()
