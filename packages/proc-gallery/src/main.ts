import '@orvelle/lib-design/page.css'
import { platformClassPlugin } from '@orvelle/lib-components/window/platform-class-plugin.ts'
import { installation } from '@orvelle/lib-ipc/helpers/installation.ts'
import { startHeapAlerts } from '@orvelle/lib-ipc/helpers/start-heap-alerts.ts'
import { reportMessage } from '@orvelle/lib-ipc/logging/error-report-client.ts'
import { initCrashReporting } from '@orvelle/lib-ipc/logging/init-crash-reporting.ts'
import { gallery } from '@orvelle/lib-ipc/contracts/gallery.ts'
import { registerProxy } from '@orvelle/lib-ipc/rpc/register-proxy.ts'
import { createApp } from 'vue'
import App from './App.vue'
import { SessionWindow } from './session-window.ts'

initCrashReporting(installation().settings)
startHeapAlerts('Gallery Renderer', reportMessage)
const sessionWindow = new SessionWindow()
registerProxy<object>(gallery, sessionWindow)
createApp(App, { sessionWindow }).use(platformClassPlugin).mount('#app')
