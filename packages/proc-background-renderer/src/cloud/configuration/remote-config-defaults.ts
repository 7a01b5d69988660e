const noUsers = JSON.stringify({ uid: [] })

/** The values to use until the cloud's have been fetched. Objects are JSON strings, as in the cloud. */
export const remoteConfigDefaults = {
  callExpirationTimeout: 10_000,
  remoteControlConfig_v1: JSON.stringify({ mac: { fulldisplay: { remoteControlBlacklist: [] } } }),
  showFullDisplayBorderWhenCapturing: true,
  anonymousAppTracking: true,
  screenShareVideoConfig: '{}',
  focusMode2024: noUsers,
  useRemoteControlV2: noUsers,
  inlineWindowControls: noUsers,
}
