import { startPage } from '@orvelle/lib-components/window/start-page.ts'
import UserFeedbackDialog from './UserFeedbackDialog.vue'

startPage(UserFeedbackDialog)
