import { startPage } from '@orvelle/lib-components/window/start-page.ts'
import ShareBox from './ShareBox.vue'

startPage(ShareBox)
