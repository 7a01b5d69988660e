import '@orvelle/lib-design/page.css'
import { platformClassPlugin } from '@orvelle/lib-components/window/platform-class-plugin.ts'
import { createApp } from 'vue'
import App from './App.vue'

createApp(App).use(platformClassPlugin).mount('#app')
