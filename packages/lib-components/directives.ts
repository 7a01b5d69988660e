import type { Directive, Plugin } from 'vue'

/** Hides an element but keeps its place. Later changes of the value have no effect. */
export const vVisible: Directive<HTMLElement, unknown> = {
  beforeMount(element, { value }) {
    element.style.visibility = value ? 'visible' : 'hidden'
  },
}

/** Calls back with the element when the pointer enters it, and with null when the pointer leaves it. */
export const vHover: Directive<HTMLElement, (element: HTMLElement | null) => void> = {
  beforeMount(element, { value }) {
    element.addEventListener('mouseenter', () => value(element))
    element.addEventListener('mouseleave', () => value(null))
  },
}

/** Makes the directives available to the whole page. */
export const directives: Plugin = {
  install(app) {
    app.directive('visible', vVisible).directive('hover', vHover)
  },
}
