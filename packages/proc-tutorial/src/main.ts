import { startPage } from '@orvelle/lib-components/window/start-page.ts'
import { createPinia } from 'pinia'
import Tutorial from './Tutorial.vue'

startPage(Tutorial, { setUp: (app) => app.use(createPinia()) })
