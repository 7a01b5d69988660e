/** What a viewer does in the window of somebody else. */
export const WindowMode = { VIEW: 'view', CONTROL: 'control', DRAW: 'draw' } as const
export type WindowMode = (typeof WindowMode)[keyof typeof WindowMode]
