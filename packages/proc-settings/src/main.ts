import { startPage } from '@orvelle/lib-components/window/start-page.ts'
import { createPinia } from 'pinia'
import App from './App.vue'
import { desktop } from './clients.ts'
import { followWindow } from './follow-window.ts'
import { serveMainMenu } from './serve.ts'
import { useNavigation } from './stores/navigation.ts'
import { persistPreferences } from './stores/preferences.ts'

startPage(App, {
  crashReporting: 'full',
  heapAlertName: 'Settings Renderer',
  setUp(app) {
    app.use(createPinia())
    persistPreferences()
    serveMainMenu()
    followWindow()
  },
})

await desktop.setNativeTheme('dark')
await useNavigation().showWindow()
