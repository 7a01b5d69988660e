import type { Trace } from './trace-webrtc.ts'

/** The emulated browser window of the main process has no media devices. */
export function traceMediaRequests(devices: MediaDevices | undefined, trace: Trace): void {
  if (!devices) return
  for (const method of ['getUserMedia', 'getDisplayMedia'] as const) {
    const name = `navigator.mediaDevices.${method}`
    const request = devices[method].bind(devices)
    devices[method] = async (constraints) => {
      trace(name, null, () => constraints)
      try {
        const stream = await request(constraints)
        trace(`${name}OnSuccess`, null, () => summaryOf(stream))
        return stream
      } catch (error) {
        trace(`${name}OnFailure`, null, () => (error as Error).name)
        throw error
      }
    }
  }
}

const summaryOf = (stream: MediaStream) => ({
  id: stream.id,
  tracks: stream
    .getTracks()
    .map(({ id, kind, label, enabled, muted, readyState }) => ({ id, kind, label, enabled, muted, readyState })),
})
