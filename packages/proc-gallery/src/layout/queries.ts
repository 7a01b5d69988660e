/** The window is a wide, low strip. Style sheets repeat this condition, as a media query can't use a variable. */
export const horizontalLayout = '(aspect-ratio >= 2) and (height <= 320px)'
