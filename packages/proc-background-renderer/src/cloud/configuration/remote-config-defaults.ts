const nobody = JSON.stringify({ uid: [] })

/** The cloud's values until others have been fetched. Records stand as JSON, as the cloud keeps them. */
export const remoteConfigDefaults = {
  callExpirationTimeout: 10_000,
  remoteControlConfig_v1: JSON.stringify({ mac: { fulldisplay: { remoteControlBlacklist: [] } } }),
  showFullDisplayBorderWhenCapturing: true,
  anonymousAppTracking: true,
  screenShareVideoConfig: '{}',
  focusMode2024: nobody,
  useRemoteControlV2: nobody,
  inlineWindowControls: nobody,
}
