import { livingPage, type ShellIpc, shellIpc } from '../process/shell-ipc.ts'
import { handleWindowRequest } from '../rpc/handle-window-request.ts'
import { type TimingsFlag, timingsChannel, timingsFlagChannel } from '../rpc/request-durations.ts'
import {
  type EventLoopDelayRecord,
  TimingsRecorder,
  type TimingsReport,
  type TimingsSortKey,
} from './timings-recorder.ts'

/** The service, or a window's client of it. */
export type TimingsCapture = Pick<TimingsCaptureService, keyof TimingsCaptureService>
export type TimingsListener = (flag: TimingsFlag) => void
export const timingsAsyncChannel = 'timings-capture-async'

const windowOperations = [
  'addTiming',
  'addRawTiming',
  'report',
  'reset',
  'printReportToConsole',
  'areTimingsEnabled',
  'enableTimings',
  'disableTimings',
  'addWebContentsToInform',
  'removeWebContentsToInform',
] as const

/** Collects the timings of all processes in the main process while capture is enabled. */
export class TimingsCaptureService {
  static #instance: TimingsCaptureService | undefined

  readonly #shell: ShellIpc
  readonly #recorder: TimingsRecorder
  readonly #sources = new Map<TimingsListener, (event: unknown, flag: unknown) => void>()
  /** The number of registrations for each window. */
  readonly #windows = new Map<number, number>()
  /** The windows that want timings; 0 stands for the main process. */
  readonly #viewers = new Set<number>()

  static initialize(recorder = new TimingsRecorder()): TimingsCaptureService {
    return (this.#instance ??= new TimingsCaptureService(shellIpc(), recorder))
  }

  static instance(): TimingsCaptureService {
    if (!this.#instance) console.warn('TimingsCaptureService not initialized')
    return this.initialize()
  }

  constructor(shell: ShellIpc, recorder: TimingsRecorder) {
    this.#shell = shell
    this.#recorder = recorder
    shell.ipcMain.on(timingsChannel, (event, operation, ...args) => {
      const isAboutWindow = operation === 'addWebContentsToInform' || operation === 'removeWebContentsToInform'
      const isSwitch = operation === 'enableTimings' || operation === 'disableTimings'
      const isAboutSender = isSwitch || (isAboutWindow && typeof args[0] !== 'number')
      handleWindowRequest(event, this, windowOperations, operation, isAboutSender ? [event.sender.id] : args)
    })
    shell.ipcMain.handle(timingsAsyncChannel, (_event, operation, sortKey) =>
      operation === 'asyncReport' ? this.report(sortKey as TimingsSortKey) : undefined,
    )
  }

  addTiming(channel: string, key: string, value: number): void {
    this.#recorder.add(channel, key, value)
  }

  addRawTiming(channel: string, key: string, record: EventLoopDelayRecord): void {
    this.#recorder.addRaw(channel, key, record)
  }

  report(sortKey?: TimingsSortKey): TimingsReport {
    return this.#recorder.createReport(sortKey)
  }

  async asyncReport(sortKey?: TimingsSortKey): Promise<TimingsReport> {
    return this.report(sortKey)
  }

  reset(): void {
    this.#recorder.reset()
  }

  printReportToConsole(): void {
    const { report, raw } = this.report()
    console.log(`[TIMINGS] ${report.length}`)
    for (const { channel, key, n, rate, ma1, ma2, ma3 } of report) {
      console.log(`  ${channel}.${key}: ${n} ${rate} ${[ma1, ma2, ma3].map(Math.round).join(' ')}`)
    }
    for (const { channel, key, p50, p90, p99, stddev } of raw) {
      console.log(`  ${channel}.${key}: p50: ${p50} p90: ${p90} p99: ${p99} stddev: ${stddev}`)
    }
  }

  areTimingsEnabled(): boolean {
    return this.#viewers.size > 0
  }

  enableTimings(viewer = 0): void {
    this.#viewers.add(viewer)
    this.#announce()
  }

  /** Capture goes on while another viewer wants it. */
  disableTimings(viewer = 0): void {
    this.#viewers.delete(viewer)
    this.#announce()
  }

  /** The listener is called each time capture is enabled or disabled. */
  registerSource(listener: TimingsListener): void {
    console.log('[timings service] registerSource')
    const handler = (_event: unknown, flag: unknown) => listener(flag as TimingsFlag)
    this.#sources.set(listener, handler)
    this.#shell.ipcMain.setMaxListeners(20)
    this.#shell.ipcMain.on(timingsFlagChannel, handler)
  }

  removeSource(listener: TimingsListener): void {
    console.log('[timings service] removeSource')
    const handler = this.#sources.get(listener)
    if (handler) this.#shell.ipcMain.off(timingsFlagChannel, handler)
    this.#sources.delete(listener)
  }

  addWebContentsToInform(webContentsId: number): void {
    const count = this.#windows.get(webContentsId) ?? 0
    console.log(`[timings service] addWebContentsToInform ${webContentsId} ${count}`)
    if (count === 0) this.#forgetWhenGone(webContentsId)
    this.#windows.set(webContentsId, count + 1)
    // A window that loads while capture is enabled has missed the broadcast.
    if (this.areTimingsEnabled()) this.#inform(webContentsId)
  }

  removeWebContentsToInform(webContentsId: number): void {
    const count = this.#windows.get(webContentsId)
    if (count === undefined) {
      console.warn(`[timings] removeWebContentsToInform for id ${webContentsId} failed: not registered`)
      return
    }
    console.log(`[timings service] removeWebContentsToInform ${webContentsId} ${count}`)
    if (count === 1) this.#windows.delete(webContentsId)
    else this.#windows.set(webContentsId, count - 1)
  }

  /** A page that dies can't say that it wants no more timings. */
  #forgetWhenGone(webContentsId: number): void {
    const forget = () => {
      this.#windows.delete(webContentsId)
      if (this.#viewers.has(webContentsId)) this.disableTimings(webContentsId)
    }
    const page = this.#shell.webContents.fromId(webContentsId)
    page?.once('destroyed', forget)
    page?.once('render-process-gone', forget)
  }

  #announce(): void {
    try {
      this.#shell.ipcMain.emit(timingsFlagChannel, {}, this.#flag())
    } catch (error) {
      console.error('[timings service]', error)
    }
    for (const webContentsId of this.#windows.keys()) this.#inform(webContentsId)
  }

  #inform(webContentsId: number): void {
    livingPage(this.#shell, webContentsId)?.send(timingsFlagChannel, this.#flag())
  }

  #flag(): TimingsFlag {
    return { sendRequestDurations: this.areTimingsEnabled(), reportInflightRequests: false }
  }
}
