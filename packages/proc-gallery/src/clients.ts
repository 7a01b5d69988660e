import { browserWindowOrvelle } from '@orvelle/lib-ipc/contracts/browser-window-orvelle.ts'
import { ChatHubClient } from '@orvelle/lib-ipc/contracts/chat-hub-client.ts'
import { desktopRemoteService } from '@orvelle/lib-ipc/contracts/desktop-remote-service.ts'
import { ReflexiveWindowClient } from '@orvelle/lib-ipc/contracts/reflexive-window-client.ts'
import { windowCreationService } from '@orvelle/lib-ipc/contracts/window-creation-service.ts'
import { createProxy } from '@orvelle/lib-ipc/rpc/create-proxy.ts'
import { once } from 'es-toolkit'
import { serveVoiceConference } from './conference/serve-voice-conference.ts'

// Everything that the stores talk to. A client is made when it is needed, so a missing window fails only that action.
export { analyticsClient as analytics } from '@orvelle/lib-ipc/contracts/analytics.ts'
export { featureFlagsClient as featureFlags } from '@orvelle/lib-ipc/contracts/feature-flags.ts'
export { firebaseConfigClient as remoteConfig } from '@orvelle/lib-ipc/contracts/firebase-config.ts'
export { frontendControllerClient as frontend } from '@orvelle/lib-ipc/contracts/frontend-controller.ts'
export { inspectorInfosClient as inspector } from '@orvelle/lib-ipc/contracts/inspector-infos.ts'
export { sessionApiClient as session } from '@orvelle/lib-ipc/contracts/session-api.ts'
export { settingsClient as mainMenu } from '@orvelle/lib-ipc/contracts/settings.ts'
export { logIntake } from '@orvelle/lib-components/window/log-intake.ts'
export { ticTacToeClient as ticTacToe } from '@orvelle/lib-ipc/contracts/tic-tac-toe.ts'
export { tolvaneClient as metrics } from '@orvelle/lib-ipc/contracts/tolvane.ts'
export const desktop = () => createProxy(desktopRemoteService)
export const windowCreation = () => createProxy(windowCreationService)
export const windows = () => createProxy(browserWindowOrvelle)
export const chatHub = new ChatHubClient<'session'>()
export const ownWindow = new ReflexiveWindowClient()
export const voice = once(serveVoiceConference)
