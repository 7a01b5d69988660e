import { type Api, call, service } from '../rpc/service-descriptor.ts'
import { windowHosted } from '../rpc/window-hosted.ts'

export const sharingNotificationController = service('sharing-notification-controller', {
  closeNotification: call<() => Promise<void>>(),
  closePopover: call<() => Promise<void>>(),
  onUserEnteredNotification: call<() => Promise<void>>(),
  onUserExitedNotification: call<() => Promise<void>>(),
  onUserEnteredPopover: call<() => Promise<void>>(),
  onUserExitedPopover: call<() => Promise<void>>(),
})
export type SharingNotificationController = Api<typeof sharingNotificationController>

export const sharingNotificationControllerClient = windowHosted(sharingNotificationController, 'main')
