/** There, most programs have no X window. While the user works in one, the X server has no focus and hears no keys. */
export const isInWaylandSession = () => 'WAYLAND_DISPLAY' in process.env
