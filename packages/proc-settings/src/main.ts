import '@orvelle/lib-design/page.css'
import { settings } from '@orvelle/lib-ipc/contracts/settings.ts'
import { installation } from '@orvelle/lib-ipc/helpers/installation.ts'
import { startHeapAlerts } from '@orvelle/lib-ipc/helpers/start-heap-alerts.ts'
import { reportMessage } from '@orvelle/lib-ipc/logging/error-report-client.ts'
import { initCrashReporting } from '@orvelle/lib-ipc/logging/init-crash-reporting.ts'
import { platformClassPlugin } from '@orvelle/lib-components/window/platform-class-plugin.ts'
import { registerProxy } from '@orvelle/lib-ipc/rpc/register-proxy.ts'
import { createApp } from 'vue'
import App from './App.vue'

initCrashReporting(installation().settings)
startHeapAlerts('Settings Renderer', reportMessage)
// Links and calls are not taken yet; whoever asks is told so at once instead of waiting for an answer.
registerProxy<object>(settings, {})
createApp(App).use(platformClassPlugin).mount('#app')
