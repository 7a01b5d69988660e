import { guardPresses } from '@orvelle/lib-components/window/guard-presses.ts'
import { startPage } from '@orvelle/lib-components/window/start-page.ts'
import ShareBox from './ShareBox.vue'

guardPresses()
startPage(ShareBox)
