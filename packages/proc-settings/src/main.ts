import { guardDoubleClicks } from '@orvelle/lib-components/window/guard-double-clicks.ts'
import { startPage } from '@orvelle/lib-components/window/start-page.ts'
import { stayOnlineWithLocalCloud } from '@orvelle/lib-ipc/helpers/stay-online-with-local-cloud.ts'
import { noop } from 'es-toolkit'
import { createPinia } from 'pinia'
import './main-menu.css'
import App from './App.vue'
import { followWindow } from './follow-window.ts'
import { serveMainMenu } from './serve.ts'
import { persistPreferences } from './stores/preferences.ts'
import { useStartUp } from './stores/start-up.ts'

stayOnlineWithLocalCloud()
guardDoubleClicks()
startPage(App, {
  errorReporting: 'full',
  heapAlertName: 'Settings Renderer',
  setUp(app) {
    app.use(createPinia())
    persistPreferences()
    serveMainMenu()
    followWindow()
  },
})

// The start reports its own failure.
useStartUp().start().catch(noop)
