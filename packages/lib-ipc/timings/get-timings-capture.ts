import { pageChannel } from '../process/page-channel.ts'
import { TimingsCaptureClient } from './timings-capture-client.ts'
import { type TimingsCapture, TimingsCaptureService } from './timings-capture-service.ts'

let client: TimingsCaptureClient | undefined

/** The application's timings, from wherever they are asked for. */
export function getTimingsCapture(): TimingsCapture {
  const page = pageChannel()
  return page ? (client ??= new TimingsCaptureClient(page)) : TimingsCaptureService.instance()
}
