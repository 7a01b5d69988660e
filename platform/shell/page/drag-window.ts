import type { PageIpc } from './connect-page.ts'

/** Lets a window without a frame be moved by the parts of its page that the style `app-region: drag` names. */
export function dragWindow(ipc: PageIpc): void {
  const isDragged = (target: EventTarget | null) => {
    for (let element = target as Element | null; element instanceof Element; element = element.parentElement) {
      const region = getComputedStyle(element).getPropertyValue('app-region')
      if (region === 'drag' || region === 'no-drag') return region === 'drag'
    }
    return false
  }
  addEventListener(
    'pointerdown',
    (event) => {
      if (event.button !== 0 || !isDragged(event.target)) return
      event.preventDefault()
      event.stopImmediatePropagation()
      const element = event.target as Element
      // The window follows the pointer, which so never leaves it for long; the capture covers the rest.
      element.setPointerCapture(event.pointerId)
      const grip = { x: event.clientX, y: event.clientY }
      const move = () => ipc.send('shell:drag', grip)
      element.addEventListener('pointermove', move)
      element.addEventListener('lostpointercapture', () => element.removeEventListener('pointermove', move), {
        once: true,
      })
    },
    { capture: true },
  )
  addEventListener(
    'dblclick',
    (event) => {
      if (event.button === 0 && isDragged(event.target)) ipc.send('shell:caption', 'maximize')
    },
    { capture: true },
  )
}
