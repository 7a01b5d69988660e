import { colorForId, textColorForId } from '@orvelle/lib-design/user-colors.ts'

/** The style variables of a window that is framed in a member's colour. */
export const userColorStyle = (colorId: number) => ({
  '--user-color': colorForId(colorId),
  '--user-color-dark': colorForId(colorId, 'dark'),
  '--user-text-color': textColorForId(colorId),
})
