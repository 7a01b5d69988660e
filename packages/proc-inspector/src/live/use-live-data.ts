import type { Scope } from '@orvelle/lib-base/scope.ts'
import { desktopAppService } from '@orvelle/lib-ipc/contracts/desktop-app-service.ts'
import { type InspectorInfos, inspectorInfosClient } from '@orvelle/lib-ipc/contracts/inspector-infos.ts'
import { jitsiFacadeClient } from '@orvelle/lib-ipc/contracts/jitsi-facade.ts'
import { type SessionApi, sessionApiClient } from '@orvelle/lib-ipc/contracts/session-api.ts'
import type { ConferenceParticipant } from '@orvelle/lib-ipc/contracts/types/conference.ts'
import { createProxy } from '@orvelle/lib-ipc/rpc/create-proxy.ts'
import { ownTransport } from '@orvelle/lib-ipc/rpc/own-transport.ts'
import { shallowReactive } from 'vue'
import { StatisticsFeed } from './statistics-feed.ts'

const updateIntervalMs = 1000

export interface LiveData {
  localWindows: Awaited<ReturnType<InspectorInfos['localWindowTitles']>>
  remoteWindows: Awaited<ReturnType<InspectorInfos['remoteWindowData']>>
  localDesktops: Awaited<ReturnType<InspectorInfos['localDesktopData']>>
  processes: string[]
  participants: ConferenceParticipant[]
  sessionState?: Awaited<ReturnType<SessionApi['inspectorState']>>
  shard: string
}

/** Asks the other processes for their state once a second, until the scope ends. */
export function useLiveData(scope: Scope) {
  const infos = inspectorInfosClient()
  const conferences = jitsiFacadeClient()
  const session = sessionApiClient()
  const application = createProxy(desktopAppService)
  const transport = ownTransport()
  const statistics = new StatisticsFeed(scope, { conferences, transport, webContentsId: transport.ownId! })
  const live = shallowReactive<LiveData>({
    localWindows: [],
    remoteWindows: {},
    localDesktops: [],
    processes: [],
    participants: [],
    shard: 'unknown',
  })

  async function update(): Promise<void> {
    live.localWindows = await infos.localWindowTitles()
    live.remoteWindows = await infos.remoteWindowData()
    live.localDesktops = await infos.localDesktopData()
    live.processes = await application.getProcessMetricTable()
    live.participants = await conferences.getCurrentParticipants()
    live.sessionState = await session.inspectorState()
    live.shard = await conferences.getShard()
  }

  scope.every(updateIntervalMs, () => {
    update().catch((error: unknown) => console.error('Failed to update the inspector', error))
    void statistics.update()
  })
  return { live, samples: statistics.samples }
}
