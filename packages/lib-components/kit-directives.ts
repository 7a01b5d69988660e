import type { Directive, Plugin } from 'vue'

/** Decides once, when the element is made, whether it is seen; it keeps its place either way. */
const vVisible: Directive<HTMLElement, unknown> = {
  beforeMount(element, { value }) {
    element.style.visibility = value ? 'visible' : 'hidden'
  },
}

/** Calls its function with the element while the pointer is over it, and with null once it has left. */
const vHover: Directive<HTMLElement, (hovered: HTMLElement | null) => void> = {
  beforeMount(element, { value }) {
    element.addEventListener('mouseenter', () => value(element))
    element.addEventListener('mouseleave', () => value(null))
  },
}

/** Gives a whole page the directives `v-visible` and `v-hover`. */
export const kitDirectives: Plugin = {
  install(app) {
    app.directive('visible', vVisible).directive('hover', vHover)
  },
}
