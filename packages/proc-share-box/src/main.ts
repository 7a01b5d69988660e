import { guardDoubleClicks } from '@orvelle/lib-components/window/guard-double-clicks.ts'
import { startPage } from '@orvelle/lib-components/window/start-page.ts'
import ShareBox from './ShareBox.vue'

guardDoubleClicks()
startPage(ShareBox)
