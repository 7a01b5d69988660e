import type {
  DesktopRemoteService as Contract,
  SnapshotOptions,
} from '@orvelle/lib-ipc/contracts/desktop-remote-service.ts'
import type { DesktopCaptureSource, DisplaySnapshot } from '@orvelle/lib-ipc/contracts/types/displays.ts'
import { type BuildEnvironment, buildEnvironment } from '@orvelle/lib-ipc/process/build-environment.ts'
import type { Hosted } from '@orvelle/lib-ipc/rpc/register-proxy.ts'
import { installation } from '@orvelle/lib-ipc/settings/installation.ts'
import { BrowserWindow, desktopCapturer, dialog, nativeTheme } from '@orvelle/shell/electron.ts'
import type { MessageBoxOptions, OpenDialogOptions, SourcesOptions } from 'electron'
import { probeNetwork } from './probe-network.ts'

/** Native dialogs, and facts that only the main process has. */
export class DesktopRemoteService implements Hosted<Contract> {
  readonly #boxes = new Map<string, AbortController>()

  showMessageBox(options: MessageBoxOptions, key?: string) {
    if (key === undefined) return dialog.showMessageBox(options)
    this.closeMessageBox(key)
    const box = new AbortController()
    this.#boxes.set(key, box)
    return dialog.showMessageBox({ ...options, signal: box.signal })
  }

  closeMessageBox(key: string): void {
    this.#boxes.get(key)?.abort()
  }

  readonly showErrorBox = ({ title, content }: { title: string; content: string }) =>
    dialog.showErrorBox(title, content)

  showOpenDialog(windowId: number, options: OpenDialogOptions) {
    const window = BrowserWindow.fromId(windowId)
    return window && !window.isDestroyed() ? dialog.showOpenDialog(window, options) : dialog.showOpenDialog(options)
  }

  setNativeTheme(source: 'system' | 'light' | 'dark'): void {
    nativeTheme.themeSource = source
  }

  readonly probeNetwork = () => probeNetwork(installation().settings)

  readonly getArgv = () => process.argv

  getEnvVariable<Name extends keyof BuildEnvironment>(name: Name): BuildEnvironment[Name] {
    return (Object.hasOwn(buildEnvironment, name) ? buildEnvironment[name] : undefined) as BuildEnvironment[Name]
  }

  async getDesktopCapturerSources(options: SourcesOptions): Promise<DesktopCaptureSource[]> {
    const sources = await desktopCapturer.getSources(options)
    return Promise.all(
      sources.map(async ({ id, name, thumbnail, display_id }) => {
        const png = await thumbnail.toPNG()
        return { id, name, thumbnailDataURL: `data:image/png;base64,${png.toString('base64')}`, display_id }
      }),
    )
  }

  async getDisplaySnapshots(options: SnapshotOptions): Promise<{ displays: DisplaySnapshot[] }> {
    const { maxWidth: width, maxHeight: height } = options.thumbnailSize
    const sources = await desktopCapturer.getSources({ types: ['screen'], thumbnailSize: { width, height } })
    const displays = sources.map(({ display_id, thumbnail }) => ({
      display_id,
      ...thumbnail.getSize(),
      bitmap: thumbnail.bitmap.pixels,
    }))
    return { displays }
  }
}
