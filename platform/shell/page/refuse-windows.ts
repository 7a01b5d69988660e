/** Prevents a page from opening windows, by script or by a click on a link. */
export function refuseWindows(): void {
  window.open = () => null
  const refuse = (event: MouseEvent) => {
    const link = event.composedPath().find((part) => part instanceof HTMLAnchorElement || part instanceof SVGAElement)
    if (!link || event.button === 2) return
    const target = link.getAttribute('target')
    const staysHere = event.button === 0 && !event.ctrlKey && !event.shiftKey && !event.metaKey
    if (!staysHere || (target && target !== '_self')) event.preventDefault()
  }
  for (const name of ['click', 'auxclick'] as const) addEventListener(name, refuse)
}
