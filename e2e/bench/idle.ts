import path from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { BareEngine } from '@orvelle/shell/bench/bare-engine.ts'
import { type Figure, figure } from '@orvelle/shell/bench/figure.ts'
import { Application, findProcesses } from '../application.ts'
import { launchOffice } from '../fixtures/office.ts'
import { resourcesOf } from './resources.ts'

/** The work that follows a start ends in this time. */
const settleMs = 45_000
const measuredMs = 60_000

/** A signed-in user's open Main Menu with all its processes and both local services, against one bare window. */
export async function benchIdle(): Promise<Figure[]> {
  const office = await launchOffice({ hasConference: true })
  const bare = new BareEngine()
  let application: Application | undefined
  try {
    const { application: first } = await office.signedIn('Ann')
    // The measured run has no debugger attached, which would cost time and memory.
    await first.kill('SIGTERM')
    await office.cloud.kill() // The application starts its own, as it does for a user.
    const { display, folder } = first
    const { cloudPort, conferencePort, servicesFolder } = office
    const env = { ORVELLE_LOCAL_SERVICES_FOLDER: servicesFolder }
    application = await Application.launch({ display, folder, cloudPort, conferencePort, env, isQuiet: true })
    bare.start(['--app=data:text/html,Idle'])
    await sleep(settleMs)

    const [ours, baseline] = await Promise.all([measure(path.dirname(folder)), measure(bare.folder)])
    await bare.stop()
    return [
      figure('idle CPU', ours.cpuPercent, '%', baseline.cpuPercent),
      figure('idle memory', ours.memoryMb, 'MB', baseline.memoryMb),
    ]
  } finally {
    await application?.kill('SIGTERM')
    await office.close()
    bare.remove()
  }
}

/** Of the processes that name the folder in their command line. */
async function measure(folder: string) {
  const processes = findProcesses(folder)
  const before = resourcesOf(processes)
  await sleep(measuredMs)
  const { cpuSeconds, memoryMb } = resourcesOf(processes)
  return { cpuPercent: (100 * (cpuSeconds - before.cpuSeconds)) / (measuredMs / 1000), memoryMb }
}
