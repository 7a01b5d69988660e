export const WindowSubrole = {
  UNKNOWN_WINDOW: 0,
  NON_STANDARD_WINDOW: 1,
  STANDARD_WINDOW: 2,
  UNREADABLE_WINDOW: 3,
} as const
export type WindowSubrole = (typeof WindowSubrole)[keyof typeof WindowSubrole]
