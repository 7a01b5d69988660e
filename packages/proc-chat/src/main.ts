import { startPage } from '@orvelle/lib-components/window/start-page.ts'
import { createPinia } from 'pinia'
import ChatWindow from './ChatWindow.vue'
import { logUncaughtErrors } from './log-uncaught-errors.ts'
import { chatApi } from './scripting/page-api.ts'

logUncaughtErrors()
startPage(ChatWindow, { setUp: (app) => app.use(createPinia()) })

const chatAPI = chatApi()
Object.assign(globalThis, { chatAPI, chat_inject_message: chatAPI.chat_inject_message.bind(chatAPI) })
