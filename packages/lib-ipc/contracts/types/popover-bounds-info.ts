/** Where the menu of the sharing notification goes; unscaled values are pixels of the notification's page. */
export interface PopoverBoundsInfo {
  absoluteValues: { windowLeft: number; windowTop: number }
  unscaledValues: {
    button: { left: number; width: number; bottom: number }
    popover: { offsetX: number; offsetY: number; width: number; height: number }
  }
}
