import type { IpcRenderer, IpcRendererEvent } from 'electron'
import { type TimingsFlag, timingsChannel, timingsFlagChannel } from '../rpc/request-durations.ts'
import { type TimingsCapture, timingsAsyncChannel, type TimingsListener } from './timings-capture-service.ts'
import type { EventLoopDelayRecord, TimingsReport, TimingsSortKey } from './timings-recorder.ts'

/** A window's client of the timings service. Methods that return a plain value block on the main process. */
export class TimingsCaptureClient implements TimingsCapture {
  readonly #page: IpcRenderer
  readonly #sources = new Map<TimingsListener, (event: IpcRendererEvent, flag: TimingsFlag) => void>()

  constructor(page: IpcRenderer) {
    this.#page = page
  }

  addTiming(channel: string, key: string, value: number): void {
    this.#page.send(timingsChannel, 'addTiming', channel, key, value)
  }

  addRawTiming(channel: string, key: string, record: EventLoopDelayRecord): void {
    this.#page.send(timingsChannel, 'addRawTiming', channel, key, record)
  }

  report(sortKey?: TimingsSortKey): TimingsReport {
    return this.#page.sendSync(timingsChannel, 'report', sortKey)
  }

  asyncReport(sortKey?: TimingsSortKey): Promise<TimingsReport> {
    return this.#page.invoke(timingsAsyncChannel, 'asyncReport', sortKey)
  }

  reset(): void {
    this.#page.send(timingsChannel, 'reset')
  }

  printReportToConsole(): void {
    this.#page.sendSync(timingsChannel, 'printReportToConsole')
  }

  areTimingsEnabled(): boolean {
    return this.#page.sendSync(timingsChannel, 'areTimingsEnabled')
  }

  enableTimings(): void {
    this.#page.sendSync(timingsChannel, 'enableTimings')
  }

  /** Doesn't wait, because Chromium refuses the synchronous requests of a page that is unloading. */
  disableTimings(): void {
    this.#page.send(timingsChannel, 'disableTimings')
  }

  registerSource(listener: TimingsListener): void {
    this.addWebContentsToInform()
    const handler = (_event: IpcRendererEvent, flag: TimingsFlag) => listener(flag)
    this.#sources.set(listener, handler)
    this.#page.on(timingsFlagChannel, handler)
  }

  removeSource(listener: TimingsListener): void {
    this.removeWebContentsToInform()
    const handler = this.#sources.get(listener)
    if (handler) this.#page.off(timingsFlagChannel, handler)
    this.#sources.delete(listener)
  }

  /** Defaults to this window. */
  addWebContentsToInform(webContentsId?: number): void {
    this.#page.send(timingsChannel, 'addWebContentsToInform', webContentsId)
  }

  removeWebContentsToInform(webContentsId?: number): void {
    this.#page.send(timingsChannel, 'removeWebContentsToInform', webContentsId)
  }
}
