import { startPage } from '@orvelle/lib-components/window/start-page.ts'
import '@orvelle/lib-design/transparent-page.css'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import Overlay from './Overlay.vue'

startPage(Overlay)
rootLogger.namespace('overlay').info('Overlay initialized and ready to receive updates')
