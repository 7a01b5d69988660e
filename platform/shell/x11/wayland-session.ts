/**
 * In a Wayland session, most programs have no X window. While the user works in such a program, the X server has no
 * focus and gets no keys.
 */
export const isInWaylandSession = () => 'WAYLAND_DISPLAY' in process.env
