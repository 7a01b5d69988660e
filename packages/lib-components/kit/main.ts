import './stand-in-main-process.ts'
import '@orvelle/lib-design/page.css'
import { createApp } from 'vue'
import { directives } from '../directives.ts'
import { platformClassPlugin } from '../window/platform-class-plugin.ts'
import Kit from './Kit.vue'

createApp(Kit).use(platformClassPlugin).use(directives).mount('#app')
