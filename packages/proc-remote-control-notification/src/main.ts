import { startPage } from '@orvelle/lib-components/window/start-page.ts'
import RemoteControlNotification from './RemoteControlNotification.vue'

startPage(RemoteControlNotification, { crashReporting: 'reduced', heapAlertName: 'Remote Control Notification' })
