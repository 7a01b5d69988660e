import '@orvelle/lib-design/page.css'
import { platformClassPlugin } from '@orvelle/lib-components/window/platform-class-plugin.ts'
import { installation } from '@orvelle/lib-ipc/helpers/installation.ts'
import { initReducedCrashReporting } from '@orvelle/lib-ipc/logging/init-crash-reporting.ts'
import { createApp } from 'vue'
import App from './App.vue'

initReducedCrashReporting(installation().settings)
createApp(App).use(platformClassPlugin).mount('#app')
