import { runGuarded } from '@orvelle/lib-base/run-guarded.ts'
import type { OrvelleNative } from '@orvelle/lib-ipc/contracts/orvelle-native.ts'
import type { CpuThrottlingStats } from '@orvelle/lib-ipc/contracts/types/machine.ts'
import type { Hosted } from '@orvelle/lib-ipc/rpc/register-proxy.ts'
import type { NativeDesktop, ScaleListener, ScaleMonitor } from '@orvelle/native/native-desktop.ts'
import type { Display } from 'electron'

const noBounds = { x: 0, y: 0, width: 0, height: 0 }

/** A native call must not crash the main process, so an error is logged and undefined is returned. */
const guarded = <Result>(call: () => Result) => runGuarded('Orvelle Native (Rust) Exception', call)

/** Native desktop operations. This platform has no permission prompts and no spaces, so those results are constants. */
export class NativePlatform implements Hosted<OrvelleNative> {
  readonly #desktop: NativeDesktop
  readonly #screen: { getAllDisplays(): Display[] }
  #scaleMonitor: ScaleMonitor | undefined

  constructor(desktop: NativeDesktop, screen: { getAllDisplays(): Display[] }) {
    this.#desktop = desktop
    this.#screen = screen
  }

  readonly recordingAllowed = () => true
  readonly requestAudioRecordingAccess = () => {}
  readonly requestScreenRecordingAccess = () => {}
  readonly openAccessibilityPrivacySettings = () => {}
  readonly openAudioPrivacySettings = () => {}
  readonly getSpaceIdForDisplay = () => 1
  readonly getSpaceIdForWindow = () => 1
  readonly isOnVisibleSpace = () => true
  readonly leaveOrvelle = () => {}

  moveWindowWithWid(...args: unknown[]): void {
    guarded(() => this.#desktop.moveWindowWithWid(...(args as Parameters<NativeDesktop['moveWindowWithWid']>)))
  }

  bringWindowToTop(jid: string, wid: number): void {
    guarded(() => this.#desktop.bringWindowToTop(jid, wid))
  }

  minimizeWindowWithWid(wid: number): void {
    guarded(() => this.#desktop.minimizeWindowWithWid(wid))
  }

  /** In percent. */
  getDisplayScaleFactorForWindow(wid: number): number | undefined {
    return guarded(() => this.#desktop.getDisplayScaleFactorForWindow(wid))
  }

  /** 1 is 100 %, and is also returned when the scale is unknown. */
  getDisplayScaleFactorForDisplayId(displayId: number): number {
    const percent = guarded(() => this.#desktop.getDisplayScaleFactorForDisplayId(displayId))
    return percent !== undefined && percent > 0 ? percent / 100 : 1
  }

  /** Does nothing if a monitor is already running. */
  startDisplayScaleMonitor(listener: ScaleListener): void {
    this.#scaleMonitor ??= guarded(() => this.#desktop.startDisplayScaleMonitor(listener))
  }

  stopDisplayScaleMonitor(): void {
    const monitor = this.#scaleMonitor
    this.#scaleMonitor = undefined
    monitor?.stopDisplayScaleMonitor()
  }

  getScreenBoundsForDisplayId(displayId: number) {
    const display = this.#screen.getAllDisplays().find(({ id }) => id === displayId)
    return { screenRect: display?.bounds ?? noBounds, visibleRect: display?.workArea ?? noBounds }
  }

  /** Throws if the system can't be queried; the caller logs that. */
  getCpuThrottlingStats(): CpuThrottlingStats {
    const { osSpecificDetails, ...figures } = this.#desktop.getCpuThrottlingStats()
    return { ...figures, osSpecificDetails: { ...osSpecificDetails, type: 'windows' } }
  }

  registerSegfaultHandler(): never {
    throw new Error('Method not implemented.')
  }
}
