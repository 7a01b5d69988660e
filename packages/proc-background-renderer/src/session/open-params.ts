import type { ConferenceOpenParams } from '@orvelle/lib-ipc/contracts/types/conference.ts'
import type { LocalAppSettings } from '@orvelle/lib-ipc/contracts/types/preferences.ts'
import type { SessionUser } from '@orvelle/lib-ipc/contracts/types/session.ts'
import type { VideoServerConfig } from '@orvelle/lib-ipc/contracts/types/video-servers.ts'
import { VERSION_LABEL } from '@orvelle/lib-ipc/helpers/app-constants.ts'
import { omit } from 'es-toolkit'

/** What both conferences need in order to join. */
export function openParamsOf(
  { uid, name, photo, deviceId }: SessionUser,
  { url, jwtToken, avJwtToken, colorId, ...addresses }: VideoServerConfig,
  { useNoiseReduction = false, useBackgroundBlurring }: LocalAppSettings,
  dataChannelProtocol: string,
): ConferenceOpenParams {
  return {
    ...omit(addresses, ['transcriptionDogfooding', 'tolvaneTranscription']),
    userIdentifier: uid,
    displayName: name,
    orvellePresence: { photo: photo ?? undefined, deviceId, version: VERSION_LABEL, colorId },
    videoServerURL: url,
    jitsiToken: jwtToken,
    avJitsiToken: avJwtToken,
    dataChannelProtocol,
    useNoiseReduction,
    useBackgroundBlurring,
  }
}
