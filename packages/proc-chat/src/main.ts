import { startPage } from '@orvelle/lib-components/window/start-page.ts'
import { createPinia } from 'pinia'
import ChatWindow from './ChatWindow.vue'
import { chatApi } from './scripting/page-api.ts'
import { uncaughtErrors } from './uncaught-errors.ts'

startPage(ChatWindow, { uncaughtErrors, setUp: (app) => app.use(createPinia()) })

const chatAPI = chatApi()
Object.assign(globalThis, { chatAPI, chat_inject_message: chatAPI.chat_inject_message.bind(chatAPI) })
