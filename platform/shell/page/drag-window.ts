import type { PageIpc } from './connect-page.ts'

/** Lets the user move a frameless window by elements with the style `app-region: drag`. */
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
      // The window lags behind the pointer, so capture it in case it leaves the window.
      element.setPointerCapture(event.pointerId)
      const grip = { x: event.clientX, y: event.clientY }
      const move = ({ timeStamp }: Event) => ipc.send('shell:drag', grip, performance.now() - timeStamp)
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
