import { createWriteStream } from 'node:fs'
import { logNative } from '@orvelle/native/native-log.ts'

const states = ['signalingState', 'iceGatheringState', 'iceConnectionState', 'connectionState'] as const
const statisticsIntervalMs = 10_000
/** These reports contain the members' network addresses, which must not be logged. */
const privateReports = ['local-candidate', 'remote-candidate', 'certificate']

/** Writes a connection's events to a file, one JSON object per line, until it closes. */
export function startEventLog(connection: RTCPeerConnection, path: string): void {
  const file = createWriteStream(path)
  file.on('error', (error) => logNative('WARN', 'webrtc', `No event log is kept of a connection: ${String(error)}`))
  const write = (event: string, value: unknown) =>
    file.write(`${JSON.stringify({ time: new Date().toISOString(), event, value })}\n`)
  for (const state of states) {
    connection.addEventListener(`${state.toLowerCase()}change`, () => write(state, connection[state]))
  }
  connection.addEventListener('track', ({ track }) => write('track', { kind: track.kind, id: track.id }))
  const timer = setInterval(() => {
    if (connection.signalingState === 'closed') {
      clearInterval(timer)
      file.end()
    } else void writeStatistics()
  }, statisticsIntervalMs)

  async function writeStatistics(): Promise<void> {
    try {
      const reports = [...(await connection.getStats()).values()] as RTCStats[]
      write(
        'statistics',
        reports.filter(({ type }) => !privateReports.includes(type)),
      )
    } catch (error) {
      write('error', String(error))
    }
  }
}
