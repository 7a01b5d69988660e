export { openExternal } from '@orvelle/lib-components/window/open-external.ts'
// A client is made when it is needed, so a missing window fails only that call.
export { frontendControllerClient as frontend } from '@orvelle/lib-ipc/contracts/frontend-controller.ts'
export { galleryClient as gallery } from '@orvelle/lib-ipc/contracts/gallery.ts'
export { sessionApiClient as session } from '@orvelle/lib-ipc/contracts/session-api.ts'
export { settingsClient as mainMenu } from '@orvelle/lib-ipc/contracts/settings.ts'
