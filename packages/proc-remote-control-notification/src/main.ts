import { startPage } from '@orvelle/lib-components/window/start-page.ts'
import '@orvelle/lib-design/transparent-page.css'
import RemoteControlNotification from './RemoteControlNotification.vue'

startPage(RemoteControlNotification, { crashReporting: 'full', heapAlertName: 'Remote Control Notification' })
