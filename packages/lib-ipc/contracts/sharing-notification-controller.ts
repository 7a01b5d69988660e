import { defineService } from '../rpc/service-descriptor.ts'
import { windowHosted } from '../rpc/window-hosted.ts'

export interface SharingNotificationController {
  closeNotification(): Promise<void>
  closePopover(): Promise<void>
  onUserEnteredNotification(): Promise<void>
  onUserExitedNotification(): Promise<void>
  onUserEnteredPopover(): Promise<void>
  onUserExitedPopover(): Promise<void>
}

export const sharingNotificationController = defineService<SharingNotificationController>(
  'sharing-notification-controller',
  {
    closeNotification: 'function',
    closePopover: 'function',
    onUserEnteredNotification: 'function',
    onUserExitedNotification: 'function',
    onUserEnteredPopover: 'function',
    onUserExitedPopover: 'function',
  },
)

export const sharingNotificationControllerClient = windowHosted(sharingNotificationController, 'main')
