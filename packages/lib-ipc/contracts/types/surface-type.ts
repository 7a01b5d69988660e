/** What a member can show the others. */
export const SurfaceType = { WINDOW: 'window', DISPLAY: 'display', TERMINAL: 'terminal' } as const
export type SurfaceType = (typeof SurfaceType)[keyof typeof SurfaceType]
