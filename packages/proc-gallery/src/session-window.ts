import { frontendControllerClient } from '@orvelle/lib-ipc/contracts/frontend-controller.ts'
import type { Gallery } from '@orvelle/lib-ipc/contracts/gallery.ts'
import { sessionApiClient } from '@orvelle/lib-ipc/contracts/session-api.ts'
import type { Hosted } from '@orvelle/lib-ipc/rpc/register-proxy.ts'
import { type AVBackendHost, createAVBackendHost } from './conference/av-backend-host.ts'

type Offered =
  | 'connectToOrvelle'
  | 'leave'
  | 'changeCamera'
  | 'changeMicrophone'
  | 'changeSpeakers'
  | 'updateUseBackgroundBlur'
  | 'breakJvbDataChannel'

/** What this window offers to the others, for as long as its session runs. */
export class SessionWindow implements Hosted<Pick<Gallery, Offered>> {
  readonly backend: AVBackendHost = createAVBackendHost()

  async connectToOrvelle({
    localUser,
    orvelle,
    localAppSettings,
  }: Parameters<Gallery['connectToOrvelle']>[0]): Promise<void> {
    await sessionApiClient().startNewSession(localUser, orvelle, localAppSettings)
  }

  async leave(): Promise<void> {
    try {
      await sessionApiClient().leaveSession()
    } finally {
      await frontendControllerClient().closeSharingWindow()
    }
  }

  changeCamera(deviceId: string): Promise<void> {
    return this.backend.changeCamera(deviceId)
  }

  changeMicrophone(deviceId: string): Promise<void> {
    return this.backend.changeMicrophone(deviceId)
  }

  changeSpeakers(deviceId: string): void {
    this.backend.changeSpeakers(deviceId)
  }

  updateUseBackgroundBlur(isOn: boolean): Promise<void> {
    return this.backend.setUseBackgroundBlurring(isOn)
  }

  breakJvbDataChannel(): Promise<void> {
    return this.backend.breakJvbDataChannel()
  }
}
