export const BackendRole = { Capture: 'capture-backend', AV: 'av-backend' } as const
export type BackendRole = (typeof BackendRole)[keyof typeof BackendRole]
