import { startPage } from '@orvelle/lib-components/window/start-page.ts'
import CallQualityDialog from './CallQualityDialog.vue'

startPage(CallQualityDialog)
