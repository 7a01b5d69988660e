import type { Scope } from '@orvelle/lib-base/scope.ts'
import { featureFlagsClient } from '@orvelle/lib-ipc/contracts/feature-flags.ts'
import type { Drawing } from '@orvelle/lib-ipc/contracts/types/drawings.ts'
import type { Bounds } from '@orvelle/lib-ipc/contracts/types/geometry.ts'
import { loadFeatureFlags } from '@orvelle/lib-ipc/preferences/feature-flags.ts'
import {
  type AnnotationEvents,
  type AnnotationMessage,
  annotationsChannel,
  AnnotationStore,
} from '@orvelle/lib-surfaces/annotations/annotation-store.ts'
import { drawingLifetimeMs, whenAuthorIdle } from '@orvelle/lib-surfaces/annotations/drawing-expiry.ts'
import { type CursorMessage, cursorsChannel, type RemoteCursorUpdate } from '@orvelle/lib-surfaces/remote-cursors.ts'
import {
  type DesktopSurface,
  type SurfaceMessage,
  surfacesChannel,
  SurfaceState,
} from '@orvelle/lib-surfaces/surface-state.ts'
import { computed, reactive, ref, shallowReactive, shallowRef } from 'vue'

export const fadeOutMs = 700

/** The surfaces of this desktop, and the part of the screen that this overlay covers. */
export function receiveSurfaces(scope: Scope) {
  const state = new SurfaceState()
  const surfaces = shallowRef<DesktopSurface[]>([])
  const ownArea = (): Bounds => ({ x: screenX, y: screenY, width: innerWidth, height: innerHeight })
  const area = shallowRef(ownArea())

  const channel = listen<SurfaceMessage>(scope, surfacesChannel, (message) => {
    if (message.type !== 'APPLY_CHANGES') return
    state.applyChanges(message.payload)
    surfaces.value = [...state.surfaces.values()]
    // No event tells a page that its window was moved.
    area.value = ownArea()
  })
  channel.postMessage({ type: 'GET_SURFACES' } satisfies SurfaceMessage)
  addEventListener('resize', () => (area.value = ownArea()), { signal: scope.signal })
  return { surfaces, area }
}

/** Everybody's strokes, and the authors whose strokes are fading out. */
export function receiveDrawings(scope: Scope) {
  const store = new AnnotationStore()
  const drawings = shallowRef<Drawing[]>([])
  const fadingAuthors = reactive(new Set<string>())

  // Points can arrive much faster than all strokes can be drawn again.
  let frame = 0
  function showAtNextFrame(): void {
    cancelAnimationFrame(frame)
    frame = requestAnimationFrame(() => (drawings.value = store.getDrawings()))
  }

  listen<AnnotationMessage>(scope, annotationsChannel, ({ type, payload }) => {
    if (type === 'NEW_DRAWING') store.integrateRemoteDrawing(payload)
    else store.integrateRemotePoint(payload)
  })
  scope.on<AnnotationEvents, 'change'>(store, 'change', ({ payload }) => {
    fadingAuthors.delete(payload.authorId)
    showAtNextFrame()
  })
  whenAuthorIdle(scope, store, drawingLifetimeMs - fadeOutMs, (authorId) => fadingAuthors.add(authorId))
  whenAuthorIdle(scope, store, drawingLifetimeMs, (authorId) => {
    store.deleteDrawingsOf(authorId)
    showAtNextFrame()
  })
  return { drawings, fadingAuthors }
}

/** The cursors that are to be seen. */
export function receiveCursors(scope: Scope) {
  const cursors = shallowReactive(new Map<string, RemoteCursorUpdate>())
  listen<CursorMessage>(scope, cursorsChannel, (message) => {
    if (message.action === 'updateRemoteMouse') cursors.set(message.update.userJid, message.update)
    else cursors.delete(message.userJid)
  })
  return computed(() => [...cursors.values()].filter(({ isVisible }) => isVisible))
}

export function receiveDebugFlag(scope: Scope) {
  const isOn = ref(loadFeatureFlags().virtual_window_debugger)
  scope.on(featureFlagsClient(), 'feature-flag-changed', ({ flag, value }) => {
    if (flag === 'virtual_window_debugger') isOn.value = value
  })
  return isOn
}

function listen<Message>(scope: Scope, name: string, listener: (message: Message) => void): BroadcastChannel {
  const channel = new BroadcastChannel(name)
  channel.onmessage = ({ data }: MessageEvent<Message>) => listener(data)
  scope.add(() => channel.close())
  return channel
}
