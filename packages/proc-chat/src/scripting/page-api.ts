import { once } from 'es-toolkit'
import { files } from '../clients.ts'
import { ChatStorage } from '../storage/chat-storage.ts'
import { ChatApi, defaultRoomId } from './chat-api.ts'

/** The page's one interface for scripts. What they share is stored in a room of its own. */
export const chatApi = once(() => new ChatApi(new ChatStorage(files(), defaultRoomId, 'unknown')))
