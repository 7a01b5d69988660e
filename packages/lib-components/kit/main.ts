import './stand-in-main-process.ts'
import '@orvelle/lib-design/page.css'
import { createApp } from 'vue'
import { platformClassPlugin } from '../window/platform-class-plugin.ts'
import Kit from './Kit.vue'

createApp(Kit).use(platformClassPlugin).mount('#app')
