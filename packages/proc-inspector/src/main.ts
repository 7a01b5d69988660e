import { startPage } from '@orvelle/lib-components/window/start-page.ts'
import { pageChannel } from '@orvelle/lib-ipc/process/page-channel.ts'
import { PortContactRegistry } from '@orvelle/lib-ipc/rpc/port-contact-registry.ts'
import App from './App.vue'
import './inspector.css'

PortContactRegistry.instance().subscribe(pageChannel()!)
startPage(App)
