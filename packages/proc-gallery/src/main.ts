import { guardPresses } from '@orvelle/lib-components/window/guard-presses.ts'
import { logIntake } from '@orvelle/lib-components/window/log-intake.ts'
import { startPage } from '@orvelle/lib-components/window/start-page.ts'
import { stayOnlineWithLocalCloud } from '@orvelle/lib-ipc/helpers/stay-online-with-local-cloud.ts'
import { createPinia } from 'pinia'
import Gallery from './Gallery.vue'

logIntake()
stayOnlineWithLocalCloud()
guardPresses()
startPage(Gallery, {
  errorReporting: 'full',
  heapAlertName: 'Gallery Renderer',
  setUp: (app) => app.use(createPinia()),
})
