import type { RpcRequest } from '@orvelle/lib-ipc/rpc/wire.ts'

const displays = [
  { displayId: 1, bounds: { x: 0, y: 0, width: 1920, height: 1080 } },
  { displayId: 2, bounds: { x: 1920, y: 0, width: 2560, height: 1440 } },
]

/** The kit page has no main process, so these stubs handle the few calls that components make to it. */
const answers: Record<string, () => unknown> = {
  getAllDisplays: () => displays,
  getCurrentDisplay: () => displays[1],
  getClipboardText: () => navigator.clipboard.readText(),
  allowsOverlays: () => true,
}

type Listener = (event: object, ...args: unknown[]) => void
const listeners = new Map<string, Listener>()

const channel = {
  on: (name: string, listener: Listener) => listeners.set(name, listener),
  off: (name: string) => listeners.delete(name),
  send: async (_service: string, request?: RpcRequest, replyTo = '') => {
    const answer = request && answers[request.propKey]
    if (!answer) return
    const result = await answer()
    listeners.get(replyTo)?.({}, { type: 'result', result })
  },
  invoke: (name: string) => {
    console.info(name)
    return Promise.resolve({ result: 'success' })
  },
}

Object.assign(globalThis, { ipcRenderer: channel })
