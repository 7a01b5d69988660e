import { startPage } from '@orvelle/lib-components/window/start-page.ts'
import { pageChannel } from '@orvelle/lib-ipc/process/page-channel.ts'
import { createPinia } from 'pinia'
import ChatWindow from './ChatWindow.vue'
import { chatApi } from './scripting/page-api.ts'
import { uncaughtErrors } from './uncaught-errors.ts'

if (!pageChannel()) await import('./standalone/stand-in-main-process.ts')
startPage(ChatWindow, { uncaughtErrors, setUp: (app) => app.use(createPinia()) })

const chatAPI = chatApi()
Object.assign(globalThis, { chatAPI, chat_inject_message: chatAPI.chat_inject_message.bind(chatAPI) })
