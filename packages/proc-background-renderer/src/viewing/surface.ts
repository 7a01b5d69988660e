import type { Scope } from '@orvelle/lib-base/scope.ts'
import { listenToInput } from '@orvelle/lib-ipc/contracts/pair-window-channels.ts'
import type { OrvelleDisplay } from '@orvelle/lib-ipc/contracts/types/displays.ts'
import type { Bounds } from '@orvelle/lib-ipc/contracts/types/geometry.ts'
import type { SessionUser } from '@orvelle/lib-ipc/contracts/types/session.ts'
import {
  type RemoteWindowInfo,
  type SurfaceType,
  type WindowData,
  WindowMode,
} from '@orvelle/lib-ipc/contracts/types/surfaces.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import type { Peer } from '../peers/peer.ts'
import type { FormerPlaces } from './former-places.ts'
import type { PairWindow } from './pair-window.ts'
import type { RemoteControlHints } from './remote-control-hints.ts'
import type { RemoteSurface } from './remote-surface.ts'
import { type InputContext, SurfaceInput } from './surface-input.ts'
import type { OpenView, SurfaceView } from './surface-view.ts'

const logger = rootLogger.namespace('shared-window')
const memberLogger = logger.oncePerSecond()
/** Input this soon after opening was aimed at whatever the window now covers. */
const inputDelayMs = 1000

export interface SurfaceContext extends InputContext {
  hints: Pick<RemoteControlHints, 'prepare' | 'mouseEntered' | 'modeChanged' | 'close'>
  peer: InputContext['peer'] & Pick<Peer, 'scope'>
  formerPlaces: Pick<FormerPlaces, 'keep' | 'restore'>
}

/** One window, display or terminal of another member, from its first record until its scope ends. */
export class Surface implements RemoteSurface {
  readonly scope: Scope
  readonly sharer: SessionUser
  readonly surfaceType: SurfaceType
  readonly canonicalId: string
  readonly remoteWindowId: number
  /** Undefined while the surface opens. */
  view: SurfaceView | undefined
  readonly #context: SurfaceContext
  #record: WindowData

  constructor(scope: Scope, record: WindowData, context: SurfaceContext) {
    this.scope = scope
    this.sharer = context.peer.user
    this.surfaceType = record.surfaceType
    this.canonicalId = record.canonicalId
    this.remoteWindowId = record.id
    this.#context = context
    this.#record = record
  }

  get window(): PairWindow | undefined {
    return this.view?.window
  }

  get nativeWindowId(): number | undefined {
    return this.window?.nativeId
  }

  get bounds(): Bounds | undefined {
    return this.window?.bounds
  }

  get isHidden(): boolean {
    return this.window?.isHidden ?? true
  }

  get mode(): WindowMode {
    return this.#context.modes.getMode(this.sharer.deviceId, this.canonicalId)
  }

  /** The window as its sharer last described it. */
  get record(): WindowData {
    return this.#record
  }

  /** The stacking position on the sharer's desktop; lower is nearer the front. */
  get remoteOrder(): number {
    return this.#record.order
  }

  get windowInfo(): RemoteWindowInfo {
    const { jid, colorId, name } = this.sharer
    return {
      localWid: this.nativeWindowId ?? -1,
      remoteWid: this.remoteWindowId,
      jid,
      colorId,
      userName: name ?? '',
      remoteControlEnabled: this.mode === WindowMode.CONTROL,
      browserUrl: this.#record.browserUrl,
      mode: this.mode,
    }
  }

  getWorkArea(bounds: Bounds): Bounds {
    return this.view?.getWorkArea(bounds) ?? bounds
  }

  /** Resolves to the pair window, which is still hidden. Rejects if the surface is closed meanwhile. */
  async open(openView: OpenView, display: OrvelleDisplay, sharerRunsWindows: boolean): Promise<PairWindow> {
    const { scope } = this
    const { peer, formerPlaces } = this.#context
    scope.signal.throwIfAborted()
    const firstRecord = this.#record
    const view = await scope.wait(openView(scope, firstRecord, display))
    const { window } = view
    scope.add(() => {
      if (peer.scope.hasEnded) formerPlaces.keep(this.canonicalId, view)
    })
    await scope.wait(formerPlaces.restore(this.canonicalId, view))
    this.view = view
    logger.info('Created remote window', { browserWindowId: window.ids.bwId, webContentsId: window.ids.wcId })
    scope.add(() => logger.info('Closing remote window', { id: this.canonicalId }))
    if (this.#record !== firstRecord) view.update?.(this.#record)

    scope.after(inputDelayMs, () => {
      new SurfaceInput(scope, { surface: this, view, sharerRunsWindows }, this.#context)
      if (view.showsHints) this.#showHints(window)
      logger.errorIfFails('Failed to watch a pair window', window.watch())
    })
    return window
  }

  update(record: WindowData): void {
    this.#record = record
    if (!this.view) memberLogger.warn('Ignoring attempt to update bounds. Window is not initialized yet.')
    this.view?.update?.(record)
  }

  #showHints(window: PairWindow): void {
    const { hints, modes } = this.#context
    hints.prepare()
    this.scope.add(listenToInput(window.ids.wcId, 'onmouseenter', () => hints.mouseEntered(this)))
    this.scope.on(modes, 'mode-change', (canonicalId) => {
      if (canonicalId === this.canonicalId) hints.modeChanged(this)
    })
    this.scope.add(() => hints.close(this))
  }
}
