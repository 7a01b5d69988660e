import { randomUUID } from 'node:crypto'
import os from 'node:os'
import { tolvaneContextKey } from '@orvelle/lib-ipc/logging/log-record.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import { screen } from '@orvelle/shell/electron.ts'
import { readGpuInfo } from './gpu-info.ts'
import { systemMemory } from './system-memory.ts'

const logger = rootLogger.namespace('system-stats')

/** Logs a description of this machine. The details are only uploaded, not printed. */
export async function logMachineReport(): Promise<void> {
  const reportId = randomUUID()
  const { details, devices } = await readGpuInfo()
  const processors = os.cpus()
  const [short, medium, long] = os.loadavg()
  const machine = {
    gpu: details,
    loadavg: { short, medium, long },
    cpu: { count: processors.length, parallelism: os.availableParallelism() },
    memory: { system: systemMemory() },
  }
  logger.info('Machine report: detecting hardware', { reportId, [tolvaneContextKey]: { machine } })

  const collect = (what: string, machine: object) =>
    logger.info(`Machine report: collecting ${what}`, { [tolvaneContextKey]: { reportId, machine } })
  for (const { model, speed } of processors) collect('CPU capabilities', { cpu: { model, speed } })
  for (const gpu of devices) collect('GPU capabilities', { gpu })
  for (const display of screen.getAllDisplays()) collect('display configuration', { display })
}
