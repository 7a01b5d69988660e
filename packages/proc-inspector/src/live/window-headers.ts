const identity = ['id', 'title', 'owner', 'bounds']
const stacking = ['fullscreen', 'level', 'order']
const roles = ['subrole', 'nativeSubrole', 'mainWindow', 'missionControl', 'menuBars']

/** The columns of the rows that the "inspector-infos" service makes. */
export const localWindowHeaders = [...identity, ...stacking, ...roles, 'orvelle', 'browserUrl']
export const remoteWindowHeaders = ['remote id', ...identity, 'visible', ...stacking, 'remoteOrder', ...roles]
